/**
 * Makes a session's messages of its events, one event after the other. Where the messages lie is the adapter's business: the
 * projections have them in the database, `memory` in a list. What an event names and isn't there changes nothing.
 */
import { Effect } from "effect"
import * as SessionEvent from "./SessionEvent.ts"
import * as SessionMessage from "./SessionMessage.ts"

type Assistant = SessionMessage.Assistant
type Shell = SessionMessage.Shell
type Content = SessionMessage.AssistantContent
type Tool = SessionMessage.AssistantTool

/** The latest message is the one that was appended last. */
export interface Adapter {
  /** The latest assistant message, unless it is completed. */
  readonly getCurrentAssistant: () => Effect.Effect<Assistant | undefined>
  readonly getAssistant: (id: SessionMessage.ID) => Effect.Effect<Assistant | undefined>
  /** The latest one of that call, completed or not. */
  readonly getCurrentShell: (callID: string) => Effect.Effect<Shell | undefined>
  readonly updateAssistant: (message: Assistant) => Effect.Effect<void>
  readonly updateShell: (message: Shell) => Effect.Effect<void>
  readonly appendMessage: (message: SessionMessage.Message) => Effect.Effect<void>
}

export interface State {
  readonly messages: Array<SessionMessage.Message>
}

const isAssistant = (message: SessionMessage.Message | undefined): message is Assistant => message?.type === "assistant"

export const memory = ({ messages }: State): Adapter => {
  const indexOf = (id: SessionMessage.ID) => messages.findLastIndex((message) => message.id === id)
  const indexOfShell = (callID: string) =>
    messages.findLastIndex((message) => message.type === "shell" && message.callID === callID)
  return {
    getCurrentAssistant: () =>
      Effect.sync(() => {
        const latest = messages.findLast(isAssistant)
        return latest?.time.completed === undefined ? latest : undefined
      }),
    getAssistant: (id) =>
      Effect.sync(() => {
        const found = messages[indexOf(id)]
        return isAssistant(found) ? found : undefined
      }),
    getCurrentShell: (callID) => Effect.sync(() => messages[indexOfShell(callID)] as Shell | undefined),
    updateAssistant: (message) =>
      Effect.sync(() => {
        const index = indexOf(message.id)
        if (isAssistant(messages[index])) messages[index] = message
      }),
    updateShell: (message) =>
      Effect.sync(() => {
        const index = indexOfShell(message.callID)
        if (index >= 0) messages[index] = message
      }),
    appendMessage: (message) => Effect.sync(() => void messages.push(message)),
  }
}

type Change = (message: Assistant) => Assistant

const add =
  (item: Content): Change =>
  (message) => ({ ...message, content: [...message.content, item] })

/** Changes the latest item of that kind and identifier. */
const change =
  <Type extends Content["type"]>(
    type: Type,
    id: string,
    changed: (item: Extract<Content, { readonly type: Type }>) => Content,
  ): Change =>
  (message) => {
    const index = message.content.findLastIndex((item) => item.type === type && item.id === id)
    const item = message.content[index]
    if (!item) return message
    return { ...message, content: message.content.with(index, changed(item as Extract<Content, { type: Type }>)) }
  }

interface Outcome {
  readonly timestamp: number
  readonly provider: { readonly executed: boolean; readonly metadata?: NonNullable<Tool["provider"]>["metadata"] }
}

/** Whoever says that the provider ran the tool is believed. */
const settled = ({ provider, time }: Tool, outcome: Outcome): Pick<Tool, "provider" | "time"> => ({
  provider: {
    executed: outcome.provider.executed || provider?.executed === true,
    ...(provider?.metadata && { metadata: provider.metadata }),
    ...(outcome.provider.metadata && { resultMetadata: outcome.provider.metadata }),
  },
  time: { ...time, completed: outcome.timestamp },
})

const nothing = () => Effect.void

export const update = (adapter: Adapter, event: SessionEvent.All): Effect.Effect<void> => {
  const { metadata } = event
  const append = adapter.appendMessage

  /** Also when the step is over. */
  const inStep = (id: SessionMessage.ID, changed: Change) =>
    Effect.flatMap(adapter.getAssistant(id), (message) =>
      message ? adapter.updateAssistant(changed(message)) : Effect.void,
    )

  /** What messages have in common that tell what their users did. */
  const told = ({ messageID, timestamp }: { readonly messageID: SessionMessage.ID; readonly timestamp: number }) => ({
    id: messageID,
    ...(metadata && { metadata }),
    time: { created: timestamp },
  })

  return SessionEvent.All.match(event, {
    "session.next.agent.switched": ({ data }) =>
      append(SessionMessage.AgentSwitched.make({ ...told(data), agent: data.agent })),
    "session.next.model.switched": ({ data }) =>
      append(SessionMessage.ModelSwitched.make({ ...told(data), model: data.model })),
    "session.next.moved": nothing,
    "session.next.prompted": ({ data }) => append(SessionMessage.User.make({ ...told(data), ...data.prompt })),
    "session.next.prompt.admitted": nothing,
    "session.next.context.updated": ({ data: { messageID, timestamp, text } }) =>
      append(SessionMessage.System.make({ id: messageID, time: { created: timestamp }, text })),
    "session.next.synthetic": ({ data: { messageID, timestamp, sessionID, text } }) =>
      append(SessionMessage.Synthetic.make({ id: messageID, time: { created: timestamp }, sessionID, text })),
    "session.next.shell.started": ({ data }) =>
      append(SessionMessage.Shell.make({ ...told(data), callID: data.callID, command: data.command, output: "" })),
    "session.next.shell.ended": ({ data: { callID, output, timestamp } }) =>
      Effect.flatMap(adapter.getCurrentShell(callID), (shell) =>
        shell ? adapter.updateShell({ ...shell, output, time: { ...shell.time, completed: timestamp } }) : Effect.void,
      ),

    "session.next.step.started": Effect.fnUntraced(function* ({ data }) {
      const { assistantMessageID: id, agent, model, snapshot, timestamp } = data
      const open = yield* adapter.getCurrentAssistant()
      if (open) yield* adapter.updateAssistant({ ...open, time: { ...open.time, completed: timestamp } })
      yield* append(
        SessionMessage.Assistant.make({
          id,
          agent,
          model,
          time: { created: timestamp },
          content: [],
          ...(snapshot && { snapshot: { start: snapshot } }),
        }),
      )
    }),
    "session.next.step.ended": ({ data }) => {
      const { assistantMessageID, timestamp, finish, cost, tokens, snapshot: end, files } = data
      return inStep(assistantMessageID, ({ snapshot, ...message }) => {
        const start = snapshot?.start
        const changed = { ...(start && { start }), ...(end && { end }), ...(files && { files }) }
        const kept = end || files ? changed : snapshot
        const time = { ...message.time, completed: timestamp }
        return { ...message, ...(kept && { snapshot: kept }), time, finish, cost, tokens }
      })
    },
    "session.next.step.failed": ({ data: { assistantMessageID, timestamp, error } }) =>
      inStep(assistantMessageID, (message) => ({
        ...message,
        time: { ...message.time, completed: timestamp },
        finish: "error",
        error,
      })),

    "session.next.text.started": ({ data: { assistantMessageID, textID: id } }) =>
      inStep(assistantMessageID, add({ type: "text", id, text: "" })),
    "session.next.text.delta": ({ data: { assistantMessageID, textID, delta } }) =>
      inStep(
        assistantMessageID,
        change("text", textID, (item) => ({ ...item, text: item.text + delta })),
      ),
    "session.next.text.ended": ({ data: { assistantMessageID, textID, text } }) =>
      inStep(
        assistantMessageID,
        change("text", textID, (item) => ({ ...item, text })),
      ),

    "session.next.reasoning.started": ({ data }) => {
      const { assistantMessageID, reasoningID: id, providerMetadata, timestamp } = data
      const time = { created: timestamp }
      return inStep(
        assistantMessageID,
        add({ type: "reasoning", id, text: "", ...(providerMetadata && { providerMetadata }), time }),
      )
    },
    "session.next.reasoning.delta": ({ data: { assistantMessageID, reasoningID, delta } }) =>
      inStep(
        assistantMessageID,
        change("reasoning", reasoningID, (item) => ({ ...item, text: item.text + delta })),
      ),
    "session.next.reasoning.ended": ({ data }) => {
      const { assistantMessageID, reasoningID, text, providerMetadata, timestamp } = data
      return inStep(
        assistantMessageID,
        change("reasoning", reasoningID, (item) => ({
          ...item,
          text,
          ...(providerMetadata && { providerMetadata }),
          time: { created: item.time?.created ?? timestamp, completed: timestamp },
        })),
      )
    },

    "session.next.tool.input.started": ({ data: { assistantMessageID, callID: id, name, timestamp } }) =>
      inStep(
        assistantMessageID,
        add({ type: "tool", id, name, state: { status: "pending", input: "" }, time: { created: timestamp } }),
      ),
    "session.next.tool.input.delta": nothing,
    "session.next.tool.input.ended": ({ data: { assistantMessageID, callID, text: input } }) =>
      inStep(
        assistantMessageID,
        change("tool", callID, (tool) =>
          tool.state.status === "pending" ? { ...tool, state: { ...tool.state, input } } : tool,
        ),
      ),
    "session.next.tool.called": ({ data: { assistantMessageID, callID, input, provider, timestamp } }) =>
      inStep(
        assistantMessageID,
        change("tool", callID, (tool) => ({
          ...tool,
          provider,
          state: { status: "running", input, structured: {}, content: [] },
          time: { ...tool.time, ran: timestamp },
        })),
      ),
    "session.next.tool.progress": ({ data: { assistantMessageID, callID, structured, content } }) =>
      inStep(
        assistantMessageID,
        change("tool", callID, (tool) =>
          tool.state.status === "running" ? { ...tool, state: { ...tool.state, structured, content } } : tool,
        ),
      ),
    "session.next.tool.success": ({ data }) => {
      const { assistantMessageID, callID, structured, content, outputPaths = [], result } = data
      return inStep(
        assistantMessageID,
        change("tool", callID, (tool) => {
          if (tool.state.status !== "running") return tool
          const { input } = tool.state
          const output = { structured, content, outputPaths, ...(result !== undefined && { result }) }
          return { ...tool, ...settled(tool, data), state: { status: "completed", input, ...output } }
        }),
      )
    },
    "session.next.tool.failed": ({ data }) => {
      const { assistantMessageID, callID, error, result } = data
      return inStep(
        assistantMessageID,
        change("tool", callID, (tool) => {
          const { state } = tool
          if (state.status !== "pending" && state.status !== "running") return tool
          const { input, structured, content } =
            state.status === "running" ? state : { input: {}, structured: {}, content: [] }
          const output = { structured, content, error, ...(result !== undefined && { result }) }
          return { ...tool, ...settled(tool, data), state: { status: "error", input, ...output } }
        }),
      )
    },

    "session.next.retried": nothing,
    "session.next.compaction.started": nothing,
    "session.next.compaction.delta": nothing,
    "session.next.compaction.ended": ({ data }) => {
      const { reason, text: summary, recent } = data
      return append(SessionMessage.Compaction.make({ ...told(data), reason, summary, recent }))
    },
    "session.next.revert.staged": nothing,
    "session.next.revert.cleared": nothing,
    "session.next.revert.committed": nothing,
  })
}
