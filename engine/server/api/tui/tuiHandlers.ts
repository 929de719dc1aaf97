/** Lets any program steer a terminal interface, which acts on the events that these routes publish. */
import { Effect, Queue } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { BadRequest } from "effect/http-api/HttpApiError"
import type * as Event from "../../../foundation/event/Event.ts"
import * as EventV2Bridge from "../../../foundation/event/EventV2Bridge.ts"
import * as TuiEvent from "../../../foundation/event/TuiEvent.ts"
import * as Session from "../../../session/Session.ts"
import { notFound } from "../../answer/apiErrors.ts"
import { InstanceApi } from "../InstanceApi.ts"
import * as TuiControl from "./TuiControl.ts"

const commandAliases = new Map([
  ["session_new", "session.new"],
  ["session_share", "session.share"],
  ["session_interrupt", "session.interrupt"],
  ["session_compact", "session.compact"],
  ["messages_page_up", "session.page.up"],
  ["messages_page_down", "session.page.down"],
  ["messages_line_up", "session.line.up"],
  ["messages_line_down", "session.line.down"],
  ["messages_half_page_up", "session.half.page.up"],
  ["messages_half_page_down", "session.half.page.down"],
  ["messages_first", "session.first"],
  ["messages_last", "session.last"],
  ["agent_cycle", "agent.cycle"],
])

export const tuiHandlers = HttpApiBuilder.group(
  InstanceApi,
  "tui",
  Effect.fnUntraced(function* (handlers) {
    const control = yield* TuiControl.Service
    const events = yield* EventV2Bridge.Service
    const sessions = yield* Session.Service

    const publish = <D extends Event.Definition>(definition: D, data: D["data"]["Type"]) =>
      Effect.as(events.publish(definition, data), true)
    const execute = (command: string) => publish(TuiEvent.CommandExecute, { command })

    return handlers.handleAll({
      appendPrompt: Effect.fn("TuiHttpApi.appendPrompt")(({ payload }) => publish(TuiEvent.PromptAppend, payload)),
      openHelp: Effect.fn("TuiHttpApi.openHelp")(() => execute("help.show")),
      openSessions: Effect.fn("TuiHttpApi.openSessions")(() => execute("session.list")),
      openThemes: Effect.fn("TuiHttpApi.openThemes")(() => execute("theme.list")),
      openModels: Effect.fn("TuiHttpApi.openModels")(() => execute("model.list")),
      submitPrompt: Effect.fn("TuiHttpApi.submitPrompt")(() => execute("prompt.submit")),
      clearPrompt: Effect.fn("TuiHttpApi.clearPrompt")(() => execute("prompt.clear")),
      executeCommand: Effect.fn("TuiHttpApi.executeCommand")(function* ({ payload }) {
        const command = commandAliases.get(payload.command)
        return command ? yield* execute(command) : yield* new BadRequest()
      }),
      showToast: Effect.fn("TuiHttpApi.showToast")(({ payload }) => publish(TuiEvent.ToastShow, payload)),
      publish: Effect.fn("TuiHttpApi.publish")(({ payload }) => {
        switch (payload.type) {
          case "tui.prompt.append":
            return publish(TuiEvent.PromptAppend, payload.properties)
          case "tui.command.execute":
            return publish(TuiEvent.CommandExecute, payload.properties)
          case "tui.toast.show":
            return publish(TuiEvent.ToastShow, payload.properties)
          case "tui.session.select":
            return publish(TuiEvent.SessionSelect, payload.properties)
        }
      }),
      selectSession: Effect.fn("TuiHttpApi.selectSession")(function* ({ payload }) {
        yield* Effect.mapError(sessions.get(payload.sessionID), notFound)
        return yield* publish(TuiEvent.SessionSelect, payload)
      }),
      controlNext: Effect.fn("TuiHttpApi.controlNext")(() => Queue.take(control.requests)),
      controlResponse: Effect.fn("TuiHttpApi.controlResponse")(({ payload }) =>
        Effect.as(Queue.offer(control.responses, payload), true),
      ),
    })
  }),
)
