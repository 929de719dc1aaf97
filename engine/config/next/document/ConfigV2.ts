/** The newer configuration document. */
import { Schema } from "effect"
import * as ConfigAttachmentV1 from "../../document/ConfigAttachmentV1.ts"
import * as ConfigCommandV1 from "../../document/ConfigCommandV1.ts"
import * as ConfigFormatterV1 from "../../document/ConfigFormatterV1.ts"
import * as ConfigPolicy from "../../document/ConfigPolicy.ts"
import * as ConfigReference from "../../document/ConfigReference.ts"
import {
  FreeMap,
  ModelReference,
  NonNegativeInt,
  PositiveInt,
  setting,
  StringMap,
  Strings,
} from "../../document/values.ts"
import * as ConfigAgentV2 from "./ConfigAgentV2.ts"
import * as ConfigMCPV2 from "./ConfigMCPV2.ts"
import * as ConfigPermission from "./ConfigPermission.ts"
import * as ConfigProviderV2 from "./ConfigProviderV2.ts"

const { Array, Boolean, Literal, Literals, Record, String, Struct, Union } = Schema

const named = <S extends Schema.Top>(schema: S, name: string) => schema.annotate({ identifier: `ConfigV2.${name}` })

export const Command = named(ConfigCommandV1.Info, "Command")
export type Command = typeof Command.Type

const LanguageServer = Struct({
  command: Strings,
  extensions: Schema.optionalKey(Strings),
  disabled: Schema.optionalKey(Boolean),
  env: Schema.optionalKey(StringMap),
  initialization: Schema.optionalKey(FreeMap),
})

const PluginEntry = Struct({ package: String, options: setting(FreeMap, "What the plugin is started with") })

const Compaction = Struct({
  auto: setting(Boolean, "Compact automatically when the context is full"),
  prune: setting(Boolean, "Prune old tool outputs"),
  keep: setting(
    named(Struct({ tokens: setting(NonNegativeInt, "Most tokens of recent turns") }), "Compaction.Keep"),
    "What is kept verbatim",
  ),
  buffer: setting(NonNegativeInt, "Tokens kept free for the compaction itself"),
})

const ToolOutput = Struct({
  max_lines: setting(PositiveInt, "Most lines"),
  max_bytes: setting(PositiveInt, "Most bytes"),
})

export const Info = Struct({
  $schema: setting(String, "JSON schema reference for configuration validation"),
  shell: setting(String, "Default shell to use for terminal and shell tool execution"),
  model: setting(ModelReference, "Default model to use when no session or agent model is selected"),
  default_agent: setting(String, "Default primary agent to use when no session agent is selected"),
  autoupdate: setting(
    Union([Boolean, Literal("notify")]),
    "Automatically update or notify when a new version is available",
  ),
  share: setting(
    Literals(["manual", "auto", "disabled"]),
    "Control whether sessions may be shared manually, automatically, or not at all",
  ),
  enterprise: setting(Struct({ url: Schema.optionalKey(String) }), "Enterprise sharing service configuration"),
  username: setting(String, "Username displayed in conversations and used for telemetry identity"),
  permissions: setting(ConfigPermission.Ruleset, "Ordered tool permission rules applied to agent tool use"),
  agents: setting(Record(String, ConfigAgentV2.Info), "Named built-in agent overrides and custom agent definitions"),
  snapshots: setting(Boolean, "Enable snapshots used for undo and revert behavior"),
  watcher: setting(
    named(Struct({ ignore: setting(Strings, "Patterns of files to ignore") }), "Watcher"),
    "Filesystem watcher configuration",
  ),
  formatter: setting(
    Union([Boolean, Record(String, named(ConfigFormatterV1.Entry, "Formatter.Entry"))]),
    "Enable built-in formatters or configure formatter overrides",
  ),
  lsp: setting(
    Union([Boolean, Record(String, Union([Struct({ disabled: Literal(true) }), named(LanguageServer, "LSP.Server")]))]),
    "Enable built-in language servers or configure server overrides",
  ),
  attachments: setting(
    named(
      Struct({ image: setting(named(ConfigAttachmentV1.Image, "Attachments.Image"), "Limits for images") }),
      "Attachments",
    ),
    "Attachment processing configuration",
  ),
  tool_output: setting(named(ToolOutput, "ToolOutput"), "Tool output truncation thresholds"),
  mcp: setting(ConfigMCPV2.Info, "MCP server configuration"),
  compaction: setting(named(Compaction, "Compaction"), "Conversation compaction behavior"),
  skills: setting(Strings, "Additional paths or URLs to discover skills from"),
  commands: setting(Record(String, Command), "Named slash command definitions"),
  instructions: setting(Strings, "Additional paths or URLs supplying ambient instructions"),
  references: setting(
    ConfigReference.Info,
    "Named local directories or Git repositories available as external context",
  ),
  plugins: setting(
    Array(Union([String, named(PluginEntry, "Plugin.Entry")])),
    "Ordered external plugin packages to load",
  ),
  experimental: Schema.optionalKey(Struct({ policies: Schema.optionalKey(Array(ConfigPolicy.Statement)) })),
  providers: Schema.optionalKey(Record(String, ConfigProviderV2.Info)),
}).annotate({ identifier: "ConfigV2" })
export type Info = typeof Info.Type
