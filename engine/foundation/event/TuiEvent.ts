/** Events that steer a connected terminal client. */
import { Effect, Schema } from "effect"
import * as Event from "./Event.ts"
import { optionalOmitted } from "./optionalOmitted.ts"
import { SessionID } from "../identifier/SessionID.ts"

export const PromptAppend = Event.define({ type: "tui.prompt.append", schema: { text: Schema.String } })

/** Clients know these commands; plugins may add others. */
const Command = Schema.Literals([
  "session.list",
  "session.new",
  "session.share",
  "session.interrupt",
  "session.compact",
  "session.page.up",
  "session.page.down",
  "session.line.up",
  "session.line.down",
  "session.half.page.up",
  "session.half.page.down",
  "session.first",
  "session.last",
  "prompt.clear",
  "prompt.submit",
  "agent.cycle",
])

export const CommandExecute = Event.define({
  type: "tui.command.execute",
  schema: { command: Schema.Union([Command, Schema.String]) },
})

export const DEFAULT_TOAST_DURATION = 5000

export const ToastShow = Event.define({
  type: "tui.toast.show",
  schema: {
    title: optionalOmitted(Schema.String),
    message: Schema.String,
    variant: Schema.Literals(["info", "success", "warning", "error"]),
    duration: Schema.Int.check(Schema.isGreaterThan(0))
      .annotate({ description: "Duration in milliseconds" })
      .pipe(Schema.withDecodingDefaultKey(Effect.succeed(DEFAULT_TOAST_DURATION))),
  },
})

export const SessionSelect = Event.define({
  type: "tui.session.select",
  schema: { sessionID: SessionID.annotate({ description: "Session ID to navigate to" }) },
})

export const Definitions = Event.inventory(PromptAppend, CommandExecute, ToastShow, SessionSelect)
