/** Every event that the engine stores. A subsystem joins with the inventory of its events. */
import * as DurableEvents from "../foundation/event/DurableEvents.ts"
import * as NextSessionEvent from "../session/next/SessionEvent.ts"
import * as SessionEvent from "../session/record/sessionEvents.ts"

export const durableEvents = DurableEvents.layerOf(SessionEvent.Definitions, NextSessionEvent.Definitions)
