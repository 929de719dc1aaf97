/**
 * The tool calls of one answer. Tools report from outside while the answer is read, so the stored part is what counts, and
 * one change is made at a time.
 */
import { Deferred, Effect, Schema, Semaphore } from "effect"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import { PartID } from "../../foundation/identifier/PartID.ts"
import type { EventOf } from "../../llm/LLMEvent.ts"
import type { FilePart } from "../../session/record/FilePart.ts"
import type { Assistant } from "../../session/record/Message.ts"
import type { ToolPart } from "../../session/record/Part.ts"
import type * as Session from "../../session/Session.ts"

/** What a tool gave. */
export interface ToolOutput {
  readonly title: string
  readonly metadata: Readonly<Record<string, unknown>>
  readonly output: string
  readonly attachments?: ReadonlyArray<FilePart> | undefined
}

interface Entry {
  readonly partID: PartID
  readonly done: Deferred.Deferred<void>
}

/** The answer that holds the call is given up. */
class CallGivenUp extends Schema.TaggedError<CallGivenUp>()("ToolCallGivenUp", {}) {
  override get message() {
    return "Tool execution aborted"
  }
}

type Named = Pick<EventOf<"toolCall">, "id" | "name" | "providerExecuted">

/** How long a tool may take to report after an abort. */
const PATIENCE = "250 millis"

const isOpen = ({ state }: ToolPart) => state.status === "pending" || state.status === "running"

const isObject = (value: unknown): value is object => typeof value === "object" && value !== null

const isDeep = (value: unknown, levels = 500): boolean =>
  isObject(value) && (levels === 0 || Object.values(value).some((inner) => isDeep(inner, levels - 1)))

const recordOf = (input: unknown): Readonly<Record<string, unknown>> => {
  // The database reads no JSON of more than a thousand levels.
  if (isDeep(input)) return { value: "(nested too deeply)" }
  return isObject(input) && !Array.isArray(input) ? (input as Readonly<Record<string, unknown>>) : { value: input }
}

/** The call ended with the engine or with the user's patience. The loop knows such parts by `interrupted`. */
export const interrupted = (part: ToolPart): ToolPart => {
  const { state } = part
  const { metadata = {}, time = { start: Date.now() } } = state.status === "running" ? state : {}
  return {
    ...part,
    state: {
      status: "error",
      input: state.input,
      error: "Tool execution aborted",
      metadata: { ...metadata, interrupted: true },
      time: { start: time.start, end: Date.now() },
    },
  }
}

export const make = (sessions: Session.Interface, { id: messageID, sessionID }: Assistant) => {
  const calls = new Map<string, Entry>()
  const gates = new Map<string, Deferred.Deferred<void, CallGivenUp>>()
  const oneAtATime = Semaphore.makeUnsafe(1).withPermits(1)

  const gateOf = (callID: string) => {
    const gate = gates.get(callID) ?? Deferred.makeUnsafe<void, CallGivenUp>()
    gates.set(callID, gate)
    return gate
  }

  const closeGates = Effect.suspend(() => {
    const closed = [...gates.values()]
    gates.clear()
    return Effect.forEach(closed, (gate) => Deferred.fail(gate, new CallGivenUp()), { discard: true })
  })

  /** Gives the part as it stands afterwards. */
  const change = (callID: string, changed: (part: ToolPart) => ToolPart) =>
    oneAtATime(
      Effect.gen(function* () {
        const entry = calls.get(callID)
        if (!entry) return undefined
        const part = yield* sessions.getPart({ sessionID, messageID, partID: entry.partID })
        if (part?.type === "tool") {
          const next = changed(part)
          return next === part ? part : yield* sessions.updatePart(next)
        }
        calls.delete(callID)
        return undefined
      }),
    )

  const settle = (callID: string) => {
    const entry = calls.get(callID)
    calls.delete(callID)
    return entry ? Effect.asVoid(Deferred.succeed(entry.done, undefined)) : Effect.void
  }

  /** A call ends once, and only after it began. */
  const end = Effect.fnUntraced(function* (
    callID: string,
    state: (running: Extract<ToolPart["state"], { readonly status: "running" }>) => ToolPart["state"],
  ) {
    let hasEnded = false
    yield* change(callID, (part) => {
      hasEnded = part.state.status === "running"
      return part.state.status === "running" ? { ...part, state: state(part.state) } : part
    })
    if (hasEnded) yield* settle(callID)
    return hasEnded
  })

  const add = Effect.fnUntraced(function* ({ id: callID, name, providerExecuted }: Named) {
    const partID = PartID.ascending()
    calls.set(callID, { partID, done: yield* Deferred.make<void>() })
    yield* sessions.updatePart<ToolPart>({
      id: partID,
      sessionID,
      messageID,
      type: "tool",
      tool: name,
      callID,
      state: { status: "pending", input: {}, raw: "" },
      ...(providerExecuted && { metadata: { providerExecuted: true } }),
    })
  })

  const ensure = (call: Named) => {
    if (!calls.has(call.id)) return add(call)
    if (!call.providerExecuted) return Effect.void
    return change(call.id, (part) =>
      part.metadata?.["providerExecuted"] ? part : { ...part, metadata: { ...part.metadata, providerExecuted: true } },
    )
  }

  return {
    /** Lets the tool of a call begin. */
    admit: (callID: string) => Effect.asVoid(Deferred.succeed(gateOf(callID), undefined)),
    /** Tools wait here, for the model SDK starts them without asking. */
    admitted: (callID: string) => Effect.orDie(Deferred.await(gateOf(callID))),
    ensure,
    update: change,

    start: Effect.fnUntraced(function* (call: EventOf<"toolCall">) {
      yield* ensure(call)
      const input = recordOf(call.input)
      yield* change(call.id, (part) => ({
        ...part,
        tool: call.name,
        state:
          part.state.status === "running"
            ? { ...part.state, input }
            : { status: "running", input, time: { start: Date.now() } },
        metadata: {
          ...call.providerMetadata,
          ...(part.metadata?.["providerExecuted"] ? { providerExecuted: true } : {}),
        },
      }))
      return input
    }),

    complete: (callID: string, { title, metadata, output, attachments }: ToolOutput) =>
      end(callID, ({ input, time }) => ({
        status: "completed",
        input,
        output,
        metadata,
        title,
        time: { start: time.start, end: Date.now() },
        attachments,
      })),

    fail: (callID: string, error: unknown) =>
      end(callID, ({ input, metadata, time }) => ({
        status: "error",
        input,
        error: errorMessage(error),
        metadata,
        time: { start: time.start, end: Date.now() },
      })),

    /** The attempt that made these calls is given up, and what its tools still report is of no use. */
    forget: Effect.fnUntraced(function* () {
      yield* closeGates
      const open = [...calls]
      calls.clear()
      for (const [, { partID }] of open) yield* sessions.removePart({ sessionID, messageID, partID })
    }),

    /** Gives tools a moment to report, and closes what is still open then. */
    close: Effect.fnUntraced(function* () {
      yield* closeGates
      yield* Effect.forEach([...calls.values()], ({ done }) => Effect.timeoutOption(Deferred.await(done), PATIENCE), {
        concurrency: "unbounded",
        discard: true,
      })
      for (const callID of [...calls.keys()]) yield* change(callID, (part) => (isOpen(part) ? interrupted(part) : part))
      calls.clear()
    }),
  }
}

export type ToolCalls = ReturnType<typeof make>
