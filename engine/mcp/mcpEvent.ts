import { Schema } from "effect"
import * as Event from "../foundation/event/Event.ts"

/** The tools of a server are others than before, or it is gone. */
export const ToolsChanged = Event.define({ type: "mcp.tools.changed", schema: { server: Schema.String } })

/** Somebody has to open the page of a login by hand. */
export const BrowserOpenFailed = Event.define({
  type: "mcp.browser.open.failed",
  schema: { mcpName: Schema.String, url: Schema.String },
})

export const Definitions = Event.inventory(ToolsChanged, BrowserOpenFailed)
