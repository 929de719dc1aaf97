import type { Agent, Message, Part, Session, SessionStatus } from "@vantelo/engine/client/operations"
import { reconcile } from "solid-js"
import type { SessionData } from "../data/Data.tsx"

type Mutable<Records> = { -readonly [Name in keyof Records]: Records[Name] }

/** A session as the engine has it. */
export interface SessionRecords {
  session: Session | undefined
  status: SessionStatus
  messages: Message[]
  /** By message. */
  parts: Record<string, Part[]>
  /** The text of each part that is still growing. */
  growing: Record<string, string>
  /** Those of its sub-agents. */
  children: Session[]
  agents: readonly Agent[]
  providers: SessionData["provider"]["all"]
}

export const noRecords = (): SessionRecords => ({
  session: undefined,
  status: { type: "idle" },
  messages: [],
  parts: {},
  growing: {},
  children: [],
  agents: [],
  providers: {},
})

interface EngineEvent {
  readonly type: string
  readonly properties: any
}

export type Change = (records: SessionRecords) => void

/** Replaces what has the same ID, or else comes last. What is equal stays the same record, and is not drawn again. */
const put = <Kept extends { readonly id: string }>(list: Kept[], record: Kept) => {
  const known = list.find(({ id }) => id === record.id)
  if (known) reconcile(record, "id")(known)
  else list.push(record)
}

const remove = (list: { readonly id: string }[] | undefined, gone: string) => {
  const index = list?.findIndex(({ id }) => id === gone) ?? -1
  if (index >= 0) list!.splice(index, 1)
}

const putSession = (records: SessionRecords, info: Session) => {
  if (info.id === records.session?.id) records.session = info
  else if (info.parentID === records.session?.id) put(records.children, info)
}

interface Growth {
  readonly messageID: string
  readonly partID: string
  readonly field: string
  readonly delta: string
}

const grow = (records: SessionRecords, { messageID, partID, field, delta }: Growth) => {
  const part = records.parts[messageID]?.find(({ id }) => id === partID)
  if (field !== "text" || !part || !("text" in part)) return
  const text = (records.growing[partID] ?? part.text) + delta
  records.growing[partID] = text
  // A part without words isn't shown. From its first word on it is, and its text is read from those that grow.
  if (!/\S/.test(part.text)) (part as Mutable<typeof part>).text = text
}

const handlers: Readonly<Record<string, (records: SessionRecords, properties: any) => void>> = {
  "session.created": (records, { info }) => putSession(records, info),
  "session.updated": (records, { info }) => putSession(records, info),
  "session.deleted": (records, { info }) => remove(records.children, info.id),
  "session.status": (records, { sessionID, status }) => {
    if (sessionID === records.session?.id) records.status = status
  },
  "message.updated": (records, { info }) => put(records.messages, info),
  "message.removed": (records, { messageID }) => {
    remove(records.messages, messageID)
    delete records.parts[messageID]
  },
  "message.part.updated": (records, { part }: { readonly part: Part }) => {
    delete records.growing[part.id]
    records.parts[part.messageID] ??= []
    put(records.parts[part.messageID]!, part)
  },
  "message.part.removed": (records, { messageID, partID }) => remove(records.parts[messageID], partID),
  "message.part.delta": grow,
}

/** What an event of the engine changes. Messages of other sessions change nothing. */
export const changeOf =
  ({ type, properties }: EngineEvent): Change =>
  (records) => {
    const isElsewhere = type.startsWith("message.") && properties.sessionID !== records.session?.id
    if (!isElsewhere) handlers[type]?.(records, properties)
  }

interface Loaded {
  readonly session: Session
  readonly status: SessionStatus
  readonly messages: ReadonlyArray<{ readonly info: Message; readonly parts: ReadonlyArray<Part> }>
  readonly children: ReadonlyArray<Session>
  readonly agents: ReadonlyArray<Agent>
  readonly providers: SessionData["provider"]["all"]
}

/** A text is stored when it is finished: whoever comes later has missed how it began. */
const withMissedBeginning = (part: Part): Part =>
  (part.type === "text" || part.type === "reasoning") && part.text === "" && part.time && part.time.end === undefined
    ? { ...part, text: "… " }
    : part

/** Takes the place of everything that was known. */
export const replaceWith =
  ({ messages, status, ...loaded }: Loaded): Change =>
  (records) => {
    const partOf = status.type === "idle" ? (part: Part) => part : withMissedBeginning
    const parts = Object.fromEntries(messages.map(({ info, parts }) => [info.id, parts.map(partOf)]))
    const all = { ...loaded, status, messages: messages.map(({ info }) => info), parts, growing: {} }
    reconcile(all as SessionRecords, "id")(records)
  }
