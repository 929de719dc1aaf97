import * as Event from "../foundation/event/Event.ts"

/** Another server is connected, or one has ended. */
export const Updated = Event.define({ type: "lsp.updated", schema: {} })

export const Definitions = Event.inventory(Updated)
