/** One agent: changes to a built-in one, or an agent of the user's own. */
import { Schema } from "effect"
import * as ConfigAgentV1 from "../../document/ConfigAgentV1.ts"
import { ModelReference, PositiveInt, setting } from "../../document/values.ts"
import * as ConfigPermission from "./ConfigPermission.ts"
import { Request } from "./ConfigProviderV2.ts"

export const Info = Schema.Struct({
  model: setting(ModelReference, "Model of this agent, as provider/model"),
  variant: setting(Schema.String, "Variant of the model"),
  request: setting(Request, "Headers and body members of the agent's model requests"),
  system: setting(Schema.String, "System prompt"),
  description: setting(Schema.String, "When to use the agent"),
  mode: setting(ConfigAgentV1.Mode, "Where the agent may be used"),
  hidden: setting(Schema.Boolean, "Don't offer the agent"),
  color: setting(ConfigAgentV1.Color, "Display colour: #RRGGBB or a colour of the theme"),
  steps: setting(PositiveInt, "Most model calls before the answer is forced to plain text"),
  disabled: setting(Schema.Boolean, "Remove the agent, a built-in one too"),
  permissions: setting(ConfigPermission.Ruleset, "Permission rules of this agent, after those of all agents"),
}).annotate({ identifier: "ConfigV2.Agent" })
export type Info = typeof Info.Type
