/** One agent: an override of a built-in one, or an agent of the user's own. */
import { Schema, SchemaGetter } from "effect"
import * as ConfigPermissionV1 from "./ConfigPermissionV1.ts"
import { FreeMap, ModelReference, PositiveInt, setting } from "./values.ts"

export const Mode = Schema.Literals(["subagent", "primary", "all"])

const themeColors = ["primary", "secondary", "accent", "success", "warning", "error", "info"] as const
/**
 * Short forms such as `#fff` are refused; `#1e90ff` or `accent` passes.
 */
export const Color = Schema.Union([
  Schema.String.check(Schema.isPattern(/^#[0-9a-fA-F]{6}$/u, { expected: `"#" and six hexadecimal digits` })),
  Schema.Literals(themeColors),
])

/**
 * Both schemas below and `undeclared` share this list. A key added here is no longer copied into
 * `options` when an agent is decoded.
 */
const declared = {
  name: setting(Schema.String, "Display name"),
  model: setting(ModelReference, "Model of this agent, as provider/model"),
  variant: setting(Schema.String, "Default model variant; applies only while the agent's own model is used"),
  prompt: setting(Schema.String, "System prompt of the agent"),
  description: setting(Schema.String, "When to use the agent"),
  temperature: setting(Schema.Finite, "Sampling temperature"),
  top_p: setting(Schema.Finite, "Nucleus-sampling value"),
  mode: setting(Mode, "Where the agent may be used"),
  hidden: setting(Schema.Boolean, "Hide this subagent from the @ autocomplete menu"),
  color: setting(Color, "Display colour: #RRGGBB or a colour of the theme"),
  steps: setting(PositiveInt, "Most agentic iterations before the answer is forced to plain text"),
  maxSteps: setting(PositiveInt, "Deprecated: use steps"),
  options: setting(FreeMap, "Further options of the agent"),
  permission: setting(ConfigPermissionV1.Info, "Permission rules of this agent, applied after the global ones"),
  disable: setting(Schema.Boolean, "Remove the agent, a built-in one too"),
  tools: setting(Schema.Record(Schema.String, Schema.Boolean), "Deprecated: use permission"),
}

/**
 * Lets keys outside `declared` through with any JSON value, so that `normalise` can still find
 * them.
 */
const anything = Schema.Record(Schema.String, Schema.Json)

const Written = Schema.StructWithRest(Schema.Struct(declared), [anything]).annotate({ identifier: "AgentConfig" })
type Written = typeof Written.Type

/**
 * What decoding yields: `options` and `permission` are there even if the user wrote neither.
 * `toType` keeps only the decoded side, as `normalise` hands over values that `Written` has
 * already decoded.
 */
const Normalised = Schema.StructWithRest(
  Schema.Struct({ ...declared, options: FreeMap, permission: ConfigPermissionV1.Rules }),
  [anything],
).pipe(Schema.toType)

const editingTools = new Set(["write", "edit", "patch"])

/** The older switches as permission rules. One rule covers all tools that change files: the last of them decides. */
export const permissionOfTools = (tools: Readonly<Record<string, boolean>> = {}): ConfigPermissionV1.Rules =>
  Object.fromEntries(
    Object.entries(tools).map(([tool, on]) => [editingTools.has(tool) ? "edit" : tool, on ? "allow" : "deny"]),
  )

/**
 * `hasOwn` looks at the list's own keys alone, so an option named `toString` counts as undeclared,
 * which `in` would miss.
 */
const undeclared = (agent: Written) => Object.entries(agent).filter(([key]) => !Object.hasOwn(declared, key))

const normalise = (agent: Written): typeof Normalised.Type => {
  // The newer key wins if both are given: `steps: 5` with `maxSteps: 9` gives 5.
  const steps = agent.steps ?? agent.maxSteps
  // In both merges the later spread wins. An undeclared key replaces one of the same name in
  // `options`, and also stays at the top level. With `tools: { write: false, bash: true }` and
  // `permission: { edit: "ask" }`, the rules become edit ask and bash allow. `steps` is left out
  // rather than set to undefined when neither key gives it.
  return {
    ...agent,
    options: { ...agent.options, ...Object.fromEntries(undeclared(agent)) },
    permission: { ...permissionOfTools(agent.tools), ...agent.permission },
    ...(steps !== undefined && { steps }),
  }
}

/** Decoding carries the older ways of saying things over: `tools`, `maxSteps`, options beside the declared keys. */
export const Info = Written.pipe(
  Schema.decodeTo(Normalised, { decode: SchemaGetter.transform(normalise), encode: SchemaGetter.passthrough() }),
)
export type Info = typeof Info.Type
