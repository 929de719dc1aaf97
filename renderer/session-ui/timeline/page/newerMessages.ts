/** What was said in a session of the newer generation, in the form in which the page knows it from the older one. */
import type {
  Message,
  Part,
  Session,
  SessionMessage,
  SessionMessageAssistant,
  SessionMessageAssistantTool,
  ToolState,
} from "@vantelo/engine/client/operations"

interface Entry {
  readonly info: Message
  readonly parts: ReadonlyArray<Part>
}

const noTokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }

/** These call their file otherwise than the older tools of that name, whose cards show it. */
const fileTools = ["read", "write", "edit"]

const stateOf = ({ name, state, time }: SessionMessageAssistantTool): ToolState => {
  if (state.status === "pending") return { status: "pending", input: {}, raw: state.input }
  const { structured: metadata } = state
  const input = fileTools.includes(name) ? { filePath: state.input["path"], ...state.input } : state.input
  const start = time.ran ?? time.created
  if (state.status === "running") return { status: "running", input, metadata, time: { start } }
  const ended = { input, metadata, time: { start, end: time.completed ?? start } }
  if (state.status === "error") return { status: "error", error: state.error.message, ...ended }
  const output = state.content.flatMap((item) => (item.type === "text" ? item.text : [])).join("\n")
  return { status: "completed", title: "", output, ...ended }
}

const partOf = (item: SessionMessageAssistant["content"][number], place: Pick<Part, "sessionID" | "messageID">) => {
  const own = { ...place, id: `${place.messageID} ${item.id}` }
  if (item.type === "tool") return { ...own, type: item.type, callID: item.id, tool: item.name, state: stateOf(item) }
  if (item.type === "text") return { ...own, type: item.type, text: item.text }
  const { created = 0, completed } = item.time ?? {}
  return { ...own, type: item.type, text: item.text, time: { start: created, ...(completed && { end: completed }) } }
}

export const asOlder = (session: Session, messages: ReadonlyArray<SessionMessage>): ReadonlyArray<Entry> => {
  const entries: Entry[] = []
  let parentID = ""
  for (const message of messages) {
    const { id, time } = message
    const place = { sessionID: session.id, messageID: id }
    if (message.type === "user") {
      parentID = id
      const info = { id, sessionID: session.id, role: "user", time, agent: "", model: { providerID: "", modelID: "" } }
      entries.push({ info: info as Message, parts: [{ ...place, id: `${id} text`, type: "text", text: message.text }] })
    }
    if (message.type !== "assistant") continue
    const { agent, model, finish, cost = 0, tokens = noTokens, error, content } = message
    const info: Message = {
      ...{ id, sessionID: session.id, role: "assistant", parentID, time, agent, mode: agent, cost, tokens },
      ...{ modelID: model.id, providerID: model.providerID, path: { cwd: session.directory, root: session.directory } },
      ...(finish && { finish }),
      ...(error && { error: { name: "UnknownError", data: { message: error.message } } }),
    }
    entries.push({ info, parts: content.map((item) => partOf(item, place)) })
  }
  return entries
}
