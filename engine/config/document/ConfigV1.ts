/** The configuration document: what a `tessaret.json`, an inline configuration or a remote one may say. */
import { Schema } from "effect"
import * as ConfigAgentV1 from "./ConfigAgentV1.ts"
import * as ConfigAttachmentV1 from "./ConfigAttachmentV1.ts"
import * as ConfigCommandV1 from "./ConfigCommandV1.ts"
import * as ConfigFormatterV1 from "./ConfigFormatterV1.ts"
import * as ConfigLayoutV1 from "./ConfigLayoutV1.ts"
import * as ConfigLSPV1 from "./ConfigLSPV1.ts"
import * as ConfigMCPV1 from "./ConfigMCPV1.ts"
import * as ConfigPermissionV1 from "./ConfigPermissionV1.ts"
import * as ConfigPluginV1 from "./ConfigPluginV1.ts"
import * as ConfigPolicy from "./ConfigPolicy.ts"
import * as ConfigProviderV1 from "./ConfigProviderV1.ts"
import * as ConfigReference from "./ConfigReference.ts"
import * as ConfigServerV1 from "./ConfigServerV1.ts"
import * as ConfigSkillsV1 from "./ConfigSkillsV1.ts"
import { mapNaming, ModelReference, NonNegativeInt, PositiveInt, setting, Strings } from "./values.ts"

const LogLevel = Schema.Literals(["DEBUG", "INFO", "WARN", "ERROR"]).annotate({ identifier: "LogLevel" })

const Compaction = Schema.Struct({
  auto: setting(Schema.Boolean, "Compact automatically when the context is full; on by default"),
  prune: setting(Schema.Boolean, "Prune old tool outputs; off by default"),
  tail_turns: setting(NonNegativeInt, "Recent user turns, with what follows them, kept verbatim; 2 by default"),
  preserve_recent_tokens: setting(NonNegativeInt, "Most tokens of recent turns kept verbatim"),
  reserved: setting(NonNegativeInt, "Tokens kept free for the compaction itself"),
})

const Experimental = Schema.Struct({
  disable_paste_summary: setting(Schema.Boolean, "Turn off the summary of pasted text"),
  batch_tool: setting(Schema.Boolean, "Enable the batch tool"),
  openTelemetry: setting(Schema.Boolean, "Record telemetry spans of model calls"),
  primary_tools: setting(Strings, "Tools that only primary agents get"),
  continue_loop_on_deny: setting(Schema.Boolean, "Let the agent go on after a denied tool call"),
  mcp_timeout: setting(PositiveInt, "Milliseconds allowed for MCP requests"),
  policies: setting(Schema.Array(ConfigPolicy.Statement), "Statements about resources such as providers"),
})

export const Info = Schema.Struct({
  $schema: setting(Schema.String, "JSON schema of this format, for editors"),
  shell: setting(Schema.String, "Default shell of the terminal and the shell tool"),
  logLevel: setting(LogLevel, "Log level"),
  server: setting(ConfigServerV1.Server, "Listener settings when the engine is started as a server"),
  command: setting(Schema.Record(Schema.String, ConfigCommandV1.Info), "Named commands"),
  skills: setting(ConfigSkillsV1.Info, "Further skill folders and skill indexes"),
  references: setting(ConfigReference.Info, "Named directories and git repositories offered as outside context"),
  reference: setting(ConfigReference.Info, "Deprecated: use references"),
  watcher: setting(Schema.Struct({ ignore: setting(Strings, "Further patterns of files to ignore") }), "File watcher"),
  snapshot: setting(Schema.Boolean, "Record snapshots, so that undo and revert restore files; on by default"),
  plugin: setting(Schema.Array(ConfigPluginV1.Spec), "Plugins to load"),
  share: setting(
    Schema.Literals(["manual", "auto", "disabled"]),
    "Share sessions on request, automatically when they are created, or never",
  ),
  autoshare: setting(Schema.Boolean, "Deprecated: use share"),
  autoupdate: setting(
    Schema.Union([Schema.Boolean, Schema.Literal("notify")]),
    "Update automatically, never, or only notify of new versions",
  ),
  disabled_providers: setting(Strings, "Providers that are never loaded"),
  enabled_providers: setting(Strings, "When present, only these providers are loaded"),
  model: setting(ModelReference, "Default model, as provider/model"),
  small_model: setting(ModelReference, "Model for small tasks such as titles, as provider/model"),
  default_agent: setting(Schema.String, "Default agent: a primary one that is not hidden"),
  subagent_depth: setting(NonNegativeInt, "How deep subagents may start subagents; 1 by default: they may not"),
  username: setting(Schema.String, "Name shown in conversations, the system's user name by default"),
  mode: setting(mapNaming(ConfigAgentV1.Info, "build", "plan"), "Deprecated: use agent"),
  agent: setting(
    mapNaming(ConfigAgentV1.Info, "plan", "build", "general", "explore", "title", "summary", "compaction"),
    "Overrides of built-in agents and further agents",
  ),
  provider: setting(Schema.Record(Schema.String, ConfigProviderV1.Info), "Custom providers and model overrides"),
  mcp: setting(
    Schema.Record(Schema.String, ConfigMCPV1.Entry),
    "MCP servers, or switches for those that another configuration declares",
  ),
  formatter: setting(ConfigFormatterV1.Info, "Formatters: none, the built-in ones, or these with overrides"),
  lsp: setting(ConfigLSPV1.Info, "Language servers: none, the built-in ones, or these with overrides"),
  instructions: setting(Strings, "Further instruction files, patterns or addresses given to the model"),
  layout: setting(ConfigLayoutV1.Layout, "Deprecated: the layout is always stretch"),
  permission: setting(ConfigPermissionV1.Info, "Permission rules of all agents"),
  tools: setting(Schema.Record(Schema.String, Schema.Boolean), "Deprecated: use permission"),
  attachment: setting(ConfigAttachmentV1.Info, "Limits for attachments"),
  enterprise: setting(Schema.Struct({ url: setting(Schema.String, "Its address") }), "Enterprise service"),
  tool_output: setting(
    Schema.Struct({
      max_lines: setting(PositiveInt, "Most lines, 2000 by default"),
      max_bytes: setting(PositiveInt, "Most bytes, 51200 by default"),
    }),
    "Longer output of tools goes to a file and a preview is returned",
  ),
  compaction: setting(Compaction, "Context compaction"),
  experimental: setting(Experimental, "Experimental switches"),
}).annotate({ identifier: "Config" })
export type Info = typeof Info.Type

/** What a server publishes for the engines of its users: a document, and the address of a further one. */
export const WellKnown = Schema.Struct({
  config: Schema.optionalKey(Schema.Json),
  remote_config: Schema.optionalKey(Schema.Json),
})
