/** What the registries of a location tell of. Whoever only lists events needn't load the registries. */
import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"

export const PluginID = Schema.String.pipe(Schema.brand("PluginV2.ID"))

export const PluginAdded = Event.define({ type: "plugin.added", schema: { id: PluginID } })
export const pluginDefinitions = Event.inventory(PluginAdded)

export const ReferenceUpdated = Event.define({ type: "reference.updated", schema: {} })
export const referenceDefinitions = Event.inventory(ReferenceUpdated)
