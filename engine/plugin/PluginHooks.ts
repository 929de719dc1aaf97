/**
 * The interface for plugin authors: what a plugin is given, and the hooks by which it takes part in the engine's work.
 * Records that belong to other parts of the engine, such as messages and models, are passed on as they are.
 */
import type { MergedConfig } from "../config/MergedConfig.ts"
import type * as Auth from "../foundation/credential/Auth.ts"
import type { Project } from "../foundation/instance/InstanceRef.ts"
import type { Options } from "../package/PluginSpecifier.ts"
import type { WorkspaceAdapter } from "./WorkspaceAdapter.ts"

export interface PluginInput {
  /** A client of the engine's HTTP API that speaks for this directory. */
  readonly client: unknown
  readonly project: Project
  readonly worktree: string
  readonly directory: string
  readonly experimental_workspace: {
    /** Offers a kind of workspace for this project. */
    readonly register: (type: string, adapter: WorkspaceAdapter) => void
  }
  /** Where the engine's server listens at this moment. */
  readonly serverUrl: URL
  /** A shell, in engines that have one. */
  readonly $: undefined
}

/** Starts a plugin for one directory. */
export type ServerPlugin = (input: PluginInput, options?: Options) => Promise<Hooks | undefined> | Hooks | undefined

interface Prompt {
  readonly sessionID: string
  readonly agent: string
  readonly model: unknown
}

interface ModelRequest extends Prompt {
  readonly provider: unknown
  /** The user's message that is being answered. */
  readonly message: unknown
}

interface ToolCall {
  readonly tool: string
  readonly sessionID: string
  readonly callID: string
}

/**
 * The points at which plugins are asked, each with what they are told and what they can change. A caller goes on with the
 * same output object, so that lists and records in it are changed in place.
 */
export interface HookPoints {
  /** A prompt becomes a new message of the user. */
  "chat.message": {
    input: Partial<Prompt> & { readonly sessionID: string; readonly messageID?: string; readonly variant?: string }
    output: { message: unknown; parts: Array<unknown> }
  }
  "chat.params": {
    input: ModelRequest
    output: {
      temperature: number | undefined
      topP: number | undefined
      topK: number | undefined
      maxOutputTokens: number | undefined
      options: Record<string, unknown>
    }
  }
  "chat.headers": { input: ModelRequest; output: { headers: Record<string, string> } }
  "experimental.chat.system.transform": {
    input: { readonly sessionID?: string; readonly model: unknown }
    output: { system: Array<string> }
  }
  "experimental.chat.messages.transform": { input: object; output: { messages: Array<unknown> } }
  /** A text that was streamed is complete. */
  "experimental.text.complete": {
    input: { readonly sessionID: string; readonly messageID: string; readonly partID: string }
    output: { text: string }
  }
  /** `prompt` replaces the prompt by which a session is summarised, `context` adds to it. */
  "experimental.session.compacting": {
    input: { readonly sessionID: string }
    output: { context: Array<string>; prompt: string | undefined }
  }
  /** Whether a session continues by itself after it was summarised. */
  "experimental.compaction.autocontinue": {
    input: ModelRequest & { readonly overflow: boolean }
    output: { enabled: boolean }
  }
  "experimental.provider.small_model": { input: { readonly provider: unknown }; output: { model: unknown } }
  "tool.definition": {
    input: { readonly toolID: string }
    output: { description: string; parameters: unknown; jsonSchema: unknown }
  }
  "tool.execute.before": { input: ToolCall; output: { args: unknown } }
  /** The output is the tool's result. */
  "tool.execute.after": { input: ToolCall & { readonly args: unknown }; output: object }
  /** Variables for a program that the engine is about to start. */
  "shell.env": {
    input: { readonly cwd: string; readonly sessionID?: string; readonly callID?: string }
    output: { env: Record<string, string> }
  }
  "command.execute.before": {
    input: { readonly command: string; readonly sessionID: string; readonly arguments: string }
    output: { parts: Array<unknown> }
  }
}

export type HookName = keyof HookPoints

export type PointHooks = {
  [Name in HookName]?: (input: HookPoints[Name]["input"], output: HookPoints[Name]["output"]) => Promise<void> | void
}

export interface PluginEvent {
  readonly id: string
  readonly type: string
  readonly properties: unknown
}

/** A tool for agents. */
export interface PluginTool {
  readonly description: string
  /** The arguments by name, each a schema. */
  readonly args: Readonly<Record<string, unknown>>
  readonly execute: (args: unknown, context: unknown) => Promise<unknown>
}

/** Asked only when the answer to another prompt is this value, or isn't. */
interface PromptCondition {
  readonly key: string
  readonly op: "eq" | "neq"
  readonly value: string
}

interface AnyPrompt {
  /** Under which the answer is handed on. */
  readonly key: string
  readonly message: string
  readonly when?: PromptCondition
}

export interface TextPrompt extends AnyPrompt {
  readonly type: "text"
  readonly placeholder?: string
  /** Says what is wrong with an answer. */
  readonly validate?: (answer: string) => string | undefined
}

export interface SelectPrompt extends AnyPrompt {
  readonly type: "select"
  readonly options: ReadonlyArray<{ readonly label: string; readonly value: string; readonly hint?: string }>
}

export type LoginResult =
  | {
      readonly type: "success"
      readonly access: string
      readonly refresh: string
      /** Milliseconds since 1970; 0 for a token that never expires. */
      readonly expires: number
      readonly accountId?: string
      readonly enterpriseUrl?: string
    }
  | { readonly type: "success"; readonly key: string; readonly metadata?: Readonly<Record<string, string>> }
  | { readonly type: "failed" }

/** A login that has begun. */
export interface Authorization {
  /** The page to open. */
  readonly url: string
  readonly instructions: string
  /** Whether the login ends by itself, or with a code that the user pastes. */
  readonly method: "auto" | "code"
  readonly callback: (code?: string) => Promise<LoginResult | undefined>
}

export interface AuthMethod {
  readonly type: "oauth" | "api"
  readonly label: string
  readonly prompts?: ReadonlyArray<TextPrompt | SelectPrompt>
  readonly authorize?: (inputs?: Readonly<Record<string, string>>) => Promise<Authorization>
}

/** How a user logs in to a provider. */
export interface AuthHook {
  readonly provider: string
  readonly methods: ReadonlyArray<AuthMethod>
  /** Makes options for the provider from its stored credential, which `auth` reads. */
  readonly loader?: (auth: () => Promise<Auth.Info | undefined>, provider: unknown) => Promise<Options | undefined>
}

/** The models of a provider by id. */
export interface ProviderHook {
  readonly id: string
  readonly models?: (
    provider: unknown,
    context: { readonly auth: Auth.Info | undefined },
  ) => Promise<Readonly<Record<string, unknown>>>
}

export interface Hooks extends PointHooks {
  /** Called once, when every plugin is loaded. */
  readonly config?: (config: MergedConfig) => Promise<void> | void
  /** Called for each event of the directory. Nobody waits for it. */
  readonly event?: (input: { readonly event: PluginEvent }) => Promise<void> | void
  readonly dispose?: () => Promise<void> | void
  readonly tool?: Readonly<Record<string, PluginTool>>
  readonly auth?: AuthHook
  readonly provider?: ProviderHook
}
