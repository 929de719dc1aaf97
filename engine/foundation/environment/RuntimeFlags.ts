/** Switches of the engine's features, read once when the service is built. */
import { Config, Context, Effect, Layer, Option } from "effect"
import * as LayerNode from "../service/LayerNode.ts"

const on = (name: string) => Config.Boolean(name).pipe(Config.withDefault(false))

const anyOf = (...names: ReadonlyArray<string>) =>
  Config.all(names.map(on)).pipe(Config.map((switches) => switches.includes(true)))

/** Follows `TESSARET_EXPERIMENTAL` unless it is set itself. */
const experimental = (name: string) =>
  Config.all([Config.option(Config.Boolean(name)), on("TESSARET_EXPERIMENTAL")]).pipe(
    Config.map(([own, general]) => Option.getOrElse(own, () => general)),
  )

/** Anything but a whole number above zero counts as not set. */
const positive = (name: string) =>
  Config.String(name).pipe(
    Config.withDefault(""),
    Config.map((text) => {
      const value = Number(text)
      return Number.isSafeInteger(value) && value > 0 ? value : undefined
    }),
  )

const flags = Config.all({
  autoShare: on("TESSARET_AUTO_SHARE"),
  pure: on("TESSARET_PURE"),
  disableDefaultPlugins: on("TESSARET_DISABLE_DEFAULT_PLUGINS"),
  disableEmbeddedWebUi: on("TESSARET_DISABLE_EMBEDDED_WEB_UI"),
  disableExternalSkills: on("TESSARET_DISABLE_EXTERNAL_SKILLS"),
  disableLspDownload: on("TESSARET_DISABLE_LSP_DOWNLOAD"),
  disableClaudeCodePrompt: anyOf("TESSARET_DISABLE_CLAUDE_CODE", "TESSARET_DISABLE_CLAUDE_CODE_PROMPT"),
  disableClaudeCodeSkills: anyOf("TESSARET_DISABLE_CLAUDE_CODE", "TESSARET_DISABLE_CLAUDE_CODE_SKILLS"),
  enableExa: anyOf("TESSARET_EXPERIMENTAL", "TESSARET_ENABLE_EXA", "TESSARET_EXPERIMENTAL_EXA"),
  enableParallel: anyOf("TESSARET_ENABLE_PARALLEL", "TESSARET_EXPERIMENTAL_PARALLEL"),
  enableExperimentalModels: on("TESSARET_ENABLE_EXPERIMENTAL_MODELS"),
  enableQuestionTool: on("TESSARET_ENABLE_QUESTION_TOOL"),
  experimentalBackgroundSubagents: experimental("TESSARET_EXPERIMENTAL_BACKGROUND_SUBAGENTS"),
  experimentalLspTy: on("TESSARET_EXPERIMENTAL_LSP_TY"),
  experimentalLspTool: experimental("TESSARET_EXPERIMENTAL_LSP_TOOL"),
  experimentalOxfmt: experimental("TESSARET_EXPERIMENTAL_OXFMT"),
  experimentalPlanMode: experimental("TESSARET_EXPERIMENTAL_PLAN_MODE"),
  experimentalRivuZidi: experimental("TESSARET_EXPERIMENTAL_CODE_MODE"),
  experimentalWorkspaces: experimental("TESSARET_EXPERIMENTAL_WORKSPACES"),
  experimentalIconDiscovery: experimental("TESSARET_EXPERIMENTAL_ICON_DISCOVERY"),
  outputTokenMax: positive("TESSARET_EXPERIMENTAL_OUTPUT_TOKEN_MAX"),
  bashDefaultTimeoutMs: positive("TESSARET_EXPERIMENTAL_BASH_DEFAULT_TIMEOUT_MS"),
  experimentalNativeLlm: on("TESSARET_EXPERIMENTAL_NATIVE_LLM"),
  experimentalWebSockets: on("TESSARET_EXPERIMENTAL_WEBSOCKETS"),
  client: Config.String("TESSARET_CLIENT").pipe(Config.withDefault("cli")),
})

export interface Interface extends Readonly<Config.Success<typeof flags>> {}

export class Service extends Context.Service<Service, Interface>()("@tessaret/RuntimeFlags") {}

/** A switch that is neither on nor off is a mistake that nobody should run with. */
export const layer = Layer.effect(Service, Effect.orDie(flags))

export const node = LayerNode.make({ service: Service, layer, deps: [] })
