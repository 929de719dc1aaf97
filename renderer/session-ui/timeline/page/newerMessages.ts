/** What was said in a session of the newer generation, in the form in which the page knows it from the older one. */
import type {
  Message,
  Part,
  Session,
  SessionMessage,
  SessionMessageAssistant,
  SessionMessageAssistantTool,
  SessionMessageUser,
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

const wish = (sessionID: string, { id, time, text }: SessionMessageUser): Entry => ({
  info: { id, sessionID, role: "user", time, agent: "", model: { providerID: "", modelID: "" } },
  parts: [{ sessionID, messageID: id, id: `${id} text`, type: "text", text }],
})

const answer = ({ id: sessionID, directory }: Session, parentID: string, message: SessionMessageAssistant): Entry => {
  const { id, time, agent, model, finish, cost = 0, tokens = noTokens, error, content } = message
  const info: Message = {
    id,
    sessionID,
    role: "assistant",
    parentID,
    time,
    agent,
    mode: agent,
    modelID: model.id,
    providerID: model.providerID,
    path: { cwd: directory, root: directory },
    cost,
    tokens,
    ...(finish && { finish }),
    ...(error && { error: { name: "UnknownError", data: { message: error.message } } }),
  }
  return { info, parts: content.map((item) => partOf(item, { sessionID, messageID: id })) }
}

export const asOlder = (session: Session, messages: ReadonlyArray<SessionMessage>): ReadonlyArray<Entry> => {
  let asked = ""
  return messages.flatMap((message) => {
    if (message.type === "assistant") return answer(session, asked, message)
    if (message.type !== "user") return []
    asked = message.id
    return wish(session.id, message)
  })
}
