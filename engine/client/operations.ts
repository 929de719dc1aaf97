/** Written by engine/server/document/scripts/writeClient.ts from the server's own description: don't edit it. */

import { operation } from "./Operation.ts"

/**
 * One of the failures an assistant message can carry, told apart from the others by the literal in
 * name. RetryPart holds the same type for the attempt that failed. SessionNextRetry_error has the
 * same inner fields without the name and data wrapper, so the two can't be exchanged as they
 * stand.
 */
export type APIError = {
  readonly name: "APIError"
  readonly data: {
    readonly message: string
    /**
     * Optional, so a failure without an HTTP status also fits. Test it for undefined before
     * comparing ranges, and use isRetryable, which is always present, to decide about another try.
     */
    readonly statusCode?: number
    readonly isRetryable: boolean
    readonly responseHeaders?: Readonly<Record<string, string>>
    readonly responseBody?: string
    readonly metadata?: Readonly<Record<string, string>>
  }
}

/**
 * What app.agents lists. Compared with AgentConfig it is the settled form: mode, permission and
 * options are required, the model is split into modelID and providerID, and permissions are a list
 * of rules instead of the nested configuration shape.
 */
export type Agent = {
  readonly name: string
  readonly description?: string
  readonly mode: "subagent" | "primary" | "all"
  readonly native?: boolean
  readonly hidden?: boolean
  readonly topP?: number
  readonly temperature?: number
  readonly color?: string
  /**
   * A flat list of permission, pattern and action. AgentConfig writes the same concern as
   * PermissionConfig, so a value read here can't be sent back in a configuration without being
   * reshaped.
   */
  readonly permission: PermissionRuleset
  readonly model?: { readonly modelID: string; readonly providerID: string }
  readonly variant?: string
  readonly prompt?: string
  readonly options: Readonly<Record<string, unknown>>
  readonly steps?: number
}

/**
 * Because the union contains string, TypeScript reduces the whole type to string. The named
 * literals tell a reader which words are expected, but a misspelt one such as "primry" still
 * compiles, so a check has to happen at run time.
 */
export type AgentColor = string | "primary" | "secondary" | "accent" | "success" | "warning" | "error" | "info"

/**
 * One agent's entry under agent or mode in Config. Each field is optional, so an empty object is
 * valid and changes can be written sparsely. Spelling differs from Agent in places: top_p here is
 * topP there, and model is a single string here but an object there.
 */
export type AgentConfig = {
  readonly name?: string
  readonly model?: string
  readonly variant?: string
  readonly prompt?: string
  readonly description?: string
  readonly temperature?: number
  readonly top_p?: number
  readonly mode?: "subagent" | "primary" | "all"
  readonly hidden?: boolean
  readonly color?: string | "primary" | "secondary" | "accent" | "success" | "warning" | "error" | "info"
  readonly steps?: number
  /**
   * Stands beside steps with the same type, and both may be present in one entry. The type gives
   * neither precedence, so code that reads a limit has to look at both names.
   */
  readonly maxSteps?: number
  readonly options?: Readonly<Record<string, unknown>>
  readonly permission?: PermissionConfig
  readonly disable?: boolean
  readonly tools?: Readonly<Record<string, boolean>>
}

/**
 * The stored form of an agent mention inside a message. The literal in type lets a switch over
 * Part narrow to it, and the three ids place it in its session and message.
 */
export type AgentPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "agent"
  readonly name: string
  /**
   * Ties the mention to a stretch of text: value is the text itself, start and end its bounds. It
   * is absent when no such stretch was given, so highlighting code must cope without it.
   */
  readonly source?: { readonly value: string; readonly start: number; readonly end: number }
}

/**
 * What a client sends in the parts of session.prompt. It lacks sessionID and messageID, which
 * AgentPart requires, because the session is already named in the request path and the message id
 * is a field of the request beside the parts. Its own id may be left out.
 */
export type AgentPartInput = {
  readonly id?: string
  readonly type: "agent"
  readonly name: string
  readonly source?: { readonly value: string; readonly start: number; readonly end: number }
}

/**
 * Element of v2.agentList. It is identified by id, not by name as Agent is, hidden is required,
 * and permissions use the action, resource and effect vocabulary. Code written for Agent therefore
 * needs a conversion and not merely a cast.
 */
export type AgentV2Info = {
  readonly id: string
  readonly model?: ModelRef
  readonly request: ProviderRequest
  readonly system?: string
  readonly description?: string
  readonly mode: "subagent" | "primary" | "all"
  readonly hidden: boolean
  readonly color?: AgentColor
  readonly steps?: number
  readonly permissions: PermissionV2Ruleset
}

/**
 * The reply half of Message, selected by role "assistant". Narrow on role before touching fields
 * that both halves share by name: summary is a boolean here but an object with diffs in
 * UserMessage, and the model is two flat fields here but a nested object there.
 */
export type AssistantMessage = {
  readonly id: string
  readonly sessionID: string
  readonly role: "assistant"
  /**
   * completed is optional, so a message without it must be handled, for instance when a duration
   * is computed: with created 1000 and completed 4000 the difference is 3000, while without
   * completed the subtraction gives NaN.
   */
  readonly time: { readonly created: number; readonly completed?: number }
  /**
   * Each member has its own literal in name, so a switch on error.name narrows data to the right
   * shape. Absence means that no error was recorded. MessageOutputLengthError is the odd one,
   * since its data is unknown and has no message the compiler lets you read.
   */
  readonly error?:
    | ProviderAuthError
    | UnknownError
    | MessageOutputLengthError
    | MessageAbortedError
    | StructuredOutputError
    | ContextOverflowError
    | ContentFilterError
    | APIError
  readonly parentID: string
  readonly modelID: string
  readonly providerID: string
  readonly mode: string
  readonly agent: string
  readonly path: { readonly cwd: string; readonly root: string }
  readonly summary?: boolean
  readonly cost: number
  /**
   * The count is split by kind, with cache reads and writes nested one level deeper. total is
   * optional and the type doesn't say which parts it would add up, so don't take input plus output
   * as a replacement for it without knowing the provider's accounting.
   */
  readonly tokens: {
    readonly total?: number
    readonly input: number
    readonly output: number
    readonly reasoning: number
    readonly cache: { readonly read: number; readonly write: number }
  }
  readonly structured?: unknown
  readonly variant?: string
  readonly finish?: string
}

export type AttachmentConfig = { readonly image?: ImageAttachmentConfig }

/**
 * Credentials for one provider, as auth.set takes them together with providerID. The literal in
 * type decides which secrets go with it: refresh and access with an expiry, a single key, or a key
 * with a token. The intersection spreads over the union, so providerID is needed with each
 * variant.
 */
export type Auth =
  | {
      readonly type: "oauth"
      readonly refresh: string
      readonly access: string
      /**
       * A plain number whose unit the type doesn't tell. It belongs to the access and refresh pair
       * and has no counterpart in the other two variants, so narrow on type before testing for
       * expiry.
       */
      readonly expires: number
      readonly accountId?: string
      readonly enterpriseUrl?: string
    }
  | { readonly type: "api"; readonly key: string; readonly metadata?: Readonly<Record<string, string>> }
  | { readonly type: "wellknown"; readonly key: string; readonly token: string }

/**
 * Element of command.list. source tells where the command comes from, and hints is always an
 * array, possibly an empty one, so it can be looped over without a test. The model is one string
 * here, unlike the object in CommandV2Info.
 */
export type Command = {
  readonly name: string
  readonly description?: string
  readonly agent?: string
  readonly model?: string
  readonly source: "command" | "mcp" | "skill"
  readonly template: string
  readonly subtask?: boolean
  readonly hints: ReadonlyArray<string>
}

/**
 * Element of v2.commandList. It has neither source nor hints, and its model is a ModelRef. A view
 * that shows both kinds of command has to do without the origin for these.
 */
export type CommandV2Info = {
  readonly name: string
  readonly template: string
  readonly description?: string
  readonly agent?: string
  readonly model?: ModelRef
  readonly subtask?: boolean
}

/**
 * Marks in a message's parts that a compaction took place. auto is required and so always answers
 * whether it ran by itself, whereas overflow may be absent, which is not the same as false when
 * the two are compared strictly.
 */
export type CompactionPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "compaction"
  readonly auto: boolean
  readonly overflow?: boolean
  readonly tail_start_id?: string
}

/**
 * Both the input and the result of config.update and global.configUpdate, and the result of the
 * matching reads. Each top-level field is optional, so a PATCH can name a single setting. The two
 * scopes share this one type, so the compiler won't notice a global configuration passed where the
 * other was meant.
 */
export type Config = {
  readonly $schema?: string
  readonly shell?: string
  readonly logLevel?: LogLevel
  readonly server?: ServerConfig
  readonly command?: Readonly<
    Record<
      string,
      {
        /**
         * The one required field of a configured command. The command's name isn't repeated
         * inside, because it is the key of the surrounding record; two commands of the same name
         * therefore can't exist in one configuration.
         */
        readonly template: string
        readonly description?: string
        readonly agent?: string
        readonly model?: string
        readonly variant?: string
        readonly subtask?: boolean
      }
    >
  >
  readonly skills?: { readonly paths?: ReadonlyArray<string>; readonly urls?: ReadonlyArray<string> }
  /**
   * Each value takes one of three forms with no tag between them: a bare string, an object with
   * path, or an object with repository. Test for a string first, then for the presence of path or
   * repository. ReferenceSource, which the server lists, has a type tag instead.
   */
  readonly references?: Readonly<
    Record<
      string,
      | string
      | { readonly path: string; readonly description?: string; readonly hidden?: boolean }
      | {
          readonly repository: string
          readonly branch?: string
          readonly description?: string
          readonly hidden?: boolean
        }
    >
  >
  /**
   * Same shape as references above and separately optional, so a configuration may hold either,
   * both or neither. A reader that looks at only one of the two names will miss entries written
   * under the other.
   */
  readonly reference?: Readonly<
    Record<
      string,
      | string
      | { readonly path: string; readonly description?: string; readonly hidden?: boolean }
      | {
          readonly repository: string
          readonly branch?: string
          readonly description?: string
          readonly hidden?: boolean
        }
    >
  >
  readonly watcher?: { readonly ignore?: ReadonlyArray<string> }
  readonly snapshot?: boolean
  /**
   * An entry is either a string or an array of unknown values. Array.isArray separates them, and
   * the elements of the array form have to be checked one at a time, since their order and types
   * aren't expressed here.
   */
  readonly plugin?: ReadonlyArray<string | ReadonlyArray<unknown>>
  readonly share?: "manual" | "auto" | "disabled"
  readonly autoshare?: boolean
  /**
   * Three distinct values besides absence. A plain truthiness test treats "notify" like true,
   * because a non-empty string is truthy, so compare with === where the two must lead to different
   * behaviour.
   */
  readonly autoupdate?: boolean | "notify"
  /**
   * A list of names to leave out, whereas enabled_providers lists names to let in. Nothing in the
   * type stops the same name from standing in both, so whoever edits one should look at the other.
   */
  readonly disabled_providers?: ReadonlyArray<string>
  readonly enabled_providers?: ReadonlyArray<string>
  readonly model?: string
  readonly small_model?: string
  readonly default_agent?: string
  readonly subagent_depth?: number
  readonly username?: string
  readonly mode?: { readonly build?: AgentConfig; readonly plan?: AgentConfig }
  /**
   * A fixed set of agent names, each with an optional entry. As this is an object type and not a
   * record, an object literal with another name fails the compiler's excess property check,
   * although the same data held in a variable of a wider type would pass.
   */
  readonly agent?: {
    readonly plan?: AgentConfig
    readonly build?: AgentConfig
    readonly general?: AgentConfig
    readonly explore?: AgentConfig
    readonly title?: AgentConfig
    readonly summary?: AgentConfig
    readonly compaction?: AgentConfig
  }
  readonly provider?: Readonly<Record<string, ProviderConfig>>
  /**
   * Keyed by server name. Besides full local and remote entries there is a bare form that holds
   * nothing but enabled. Its type field is unknown, so looking at type alone doesn't rule the bare
   * form out; check that command or url is present before using it.
   */
  readonly mcp?: Readonly<
    Record<
      string,
      | McpLocalConfig
      | McpRemoteConfig
      | { readonly enabled: true; readonly type?: unknown }
      | { readonly enabled: false; readonly type?: unknown }
    >
  >
  /**
   * Either one boolean for the whole feature or a record with an entry for each formatter. Test
   * typeof value === "boolean" first: a truthiness test alone can't tell true from a record, and
   * even an empty record is truthy.
   */
  readonly formatter?:
    | boolean
    | Readonly<
        Record<
          string,
          {
            /**
             * With command, environment and extensions optional too, an entry may consist of this
             * flag alone. That differs from a language server entry, where leaving out command is
             * allowed just when disabled is true.
             */
            readonly disabled?: boolean
            readonly command?: ReadonlyArray<string>
            readonly environment?: Readonly<Record<string, string>>
            readonly extensions?: ReadonlyArray<string>
          }
        >
      >
  readonly lsp?:
    | boolean
    | Readonly<
        Record<
          string,
          | {
              /**
               * Required unless the entry is exactly the disabled form below. For example {
               * disabled: true } is valid, while { disabled: false } matches neither form, since
               * it lacks a command. An array keeps program and arguments apart, so no shell
               * quoting is implied.
               */
              readonly command: ReadonlyArray<string>
              readonly extensions?: ReadonlyArray<string>
              readonly disabled?: boolean
              readonly env?: Readonly<Record<string, string>>
              readonly initialization?: Readonly<Record<string, unknown>>
            }
          | { readonly disabled: true }
        >
      >
  readonly instructions?: ReadonlyArray<string>
  readonly layout?: LayoutConfig
  /**
   * The configuration form of permissions, which allows a single action, an action for each key,
   * or a further level of patterns. Compare PermissionRuleset, the flat list in which agents and
   * sessions report theirs.
   */
  readonly permission?: PermissionConfig
  readonly tools?: Readonly<Record<string, boolean>>
  readonly attachment?: AttachmentConfig
  readonly enterprise?: { readonly url?: string }
  /**
   * Two independent limits, one on lines and one on bytes. Either may be set without the other, so
   * a text of 10 lines can still pass max_bytes when its lines are long enough.
   */
  readonly tool_output?: { readonly max_lines?: number; readonly max_bytes?: number }
  /**
   * Settings for shortening a conversation. They are counted in different things: tail_turns in
   * turns, preserve_recent_tokens in tokens. Don't compare or swap their numbers; 4 is a sensible
   * figure for the first and next to nothing for the second.
   */
  readonly compaction?: {
    readonly auto?: boolean
    readonly prune?: boolean
    readonly tail_turns?: number
    readonly preserve_recent_tokens?: number
    readonly reserved?: number
  }
  readonly experimental?: {
    readonly disable_paste_summary?: boolean
    readonly batch_tool?: boolean
    readonly openTelemetry?: boolean
    readonly primary_tools?: ReadonlyArray<string>
    readonly continue_loop_on_deny?: boolean
    readonly mcp_timeout?: number
    /**
     * An ordered list of rules whose effect is "allow" or "deny". PermissionV2Rule has the same
     * three fields but also permits "ask", so a policy can be used as such a rule, while the
     * reverse fails to type-check.
     */
    readonly policies?: ReadonlyArray<{
      readonly action: string
      readonly resource: string
      readonly effect: "allow" | "deny"
    }>
  }
}

/**
 * A connection backed by a stored credential. It has an id and a label for display; the secret
 * itself isn't among the fields. Its counterpart ConnectionEnvInfo has just the name of a
 * variable, so narrow on type before reading id.
 */
export type ConnectionCredentialInfo = { readonly type: "credential"; readonly id: string; readonly label: string }

export type ConnectionEnvInfo = { readonly type: "env"; readonly name: string }

export type ConnectionInfo = ConnectionCredentialInfo | ConnectionEnvInfo

/**
 * The two required fields allow for the case with no organisation: the provider list may be empty
 * and the count 0, while activeOrgName is then simply left out. The organisations themselves come
 * from experimental.consoleListOrgs.
 */
export type ConsoleState = {
  readonly consoleManagedProviders: ReadonlyArray<string>
  readonly activeOrgName?: string
  readonly switchableOrgCount: number
}

export type ContentFilterError = { readonly name: "ContentFilterError"; readonly data: { readonly message: string } }

/**
 * Differs from ContentFilterError in that responseBody may come with the message. It has neither
 * statusCode nor isRetryable, so generic retry code written for APIError must not read those
 * fields before it has narrowed on name.
 */
export type ContextOverflowError = {
  readonly name: "ContextOverflowError"
  readonly data: { readonly message: string; readonly responseBody?: string }
}

/**
 * One of the four events that tui.publish accepts. The type and properties wrapper is needed
 * there, while tui.executeCommand takes the bare { command } object for a similar purpose.
 */
export type EventTuiCommandExecute = {
  readonly type: "tui.command.execute"
  readonly properties: {
    /**
     * The final string in this union makes TypeScript treat the field as any string. The listed
     * names are guidance for the reader: a command outside the list compiles, and so does a
     * misspelt one.
     */
    readonly command:
      | "session.list"
      | "session.new"
      | "session.share"
      | "session.interrupt"
      | "session.compact"
      | "session.page.up"
      | "session.page.down"
      | "session.line.up"
      | "session.line.down"
      | "session.half.page.up"
      | "session.half.page.down"
      | "session.first"
      | "session.last"
      | "prompt.clear"
      | "prompt.submit"
      | "agent.cycle"
      | string
  }
}

export type EventTuiPromptAppend = {
  readonly type: "tui.prompt.append"
  readonly properties: { readonly text: string }
}

export type EventTuiSessionSelect = {
  readonly type: "tui.session.select"
  readonly properties: { readonly sessionID: string }
}

/**
 * Its properties are the same four fields that tui.showToast takes directly. Use the wrapped form
 * with tui.publish and the bare form with showToast; mixing them up puts message at the wrong
 * depth.
 */
export type EventTuiToastShow = {
  readonly type: "tui.toast.show"
  readonly properties: {
    readonly title?: string
    readonly message: string
    readonly variant: "info" | "success" | "warning" | "error"
    readonly duration?: number
  }
}

export type ExperimentalCapabilities = { readonly backgroundSubagents: boolean }

/**
 * Element of file.status. VcsFileStatus tells much the same under other names: path is file there,
 * added is additions and removed is deletions. Map the names explicitly, since a cast would leave
 * the counts undefined.
 */
export type File = {
  readonly path: string
  readonly added: number
  readonly removed: number
  readonly status: "added" | "deleted" | "modified"
}

/**
 * Content is a string in both cases, also for binary files. Look at encoding before using it:
 * "base64" means the text must be decoded first, and its length is then not the file's size. For
 * instance the 3 bytes of "abc" take 4 characters, "YWJj".
 */
export type FileContent = {
  readonly type: "text" | "binary"
  readonly content: string
  readonly encoding?: "base64"
  readonly mimeType?: string
  readonly diff?: string
  readonly patch?: {
    readonly oldFileName: string
    readonly newFileName: string
    readonly oldHeader?: string
    readonly newHeader?: string
    /**
     * Each hunk has the four numbers of a unified diff header. As an example, @@ -10,3 +10,4 @@
     * corresponds to oldStart 10, oldLines 3, newStart 10 and newLines 4, a net growth of one
     * line.
     */
    readonly hunks: ReadonlyArray<{
      readonly oldStart: number
      readonly oldLines: number
      readonly newStart: number
      readonly newLines: number
      readonly lines: ReadonlyArray<string>
    }>
    readonly index?: string
  }
}

/**
 * Element of file.list, which gives the entries of the path asked for. There is no field for
 * children, so a tree is built by asking again for each directory. path and absolute are separate;
 * keep track of which one a later call needs.
 */
export type FileNode = {
  readonly name: string
  readonly path: string
  readonly absolute: string
  readonly type: "file" | "directory"
  readonly ignored: boolean
}

/**
 * A file held in a message. The content isn't a field: url points to it and mime says how to read
 * it. ToolStateCompleted uses the same type for attachments, so those carry session and message
 * ids too.
 */
export type FilePart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "file"
  readonly mime: string
  readonly filename?: string
  readonly url: string
  readonly source?: FilePartSource
}

/**
 * The sending form of FilePart, without session and message ids. session.command accepts this kind
 * alone in its parts, while session.prompt and session.promptAsync also accept text, agent and
 * subtask parts.
 */
export type FilePartInput = {
  readonly id?: string
  readonly type: "file"
  readonly mime: string
  readonly filename?: string
  readonly url: string
  readonly source?: FilePartSource
}

/**
 * Narrow on type to get at the origin: "file" has a path, "symbol" a path with a range, "resource"
 * a client name and a URI. The text field is common to the three and can be read without
 * narrowing.
 */
export type FilePartSource = FileSource | SymbolSource | ResourceSource

/**
 * The stretch of text that stands for the attachment. PromptSource is the same idea with the text
 * in a field named text instead of value, so converting between them means renaming that field.
 */
export type FilePartSourceText = { readonly value: string; readonly start: number; readonly end: number }

export type FileSource = { readonly text: FilePartSourceText; readonly type: "file"; readonly path: string }

/**
 * Element of v2.fsList and v2.fsFind. Unlike FileNode it has no name, absolute path or ignored
 * flag; a display name must be cut from path.
 */
export type FileSystemEntry = { readonly path: string; readonly type: "file" | "directory" }

export type FormatterStatus = {
  readonly name: string
  readonly extensions: ReadonlyArray<string>
  readonly enabled: boolean
}

/**
 * Reports one changed file inside SessionRevertState. It has the same information as
 * SnapshotFileDiff, except that the file is under path here and under file there. A function
 * taking one of them won't accept the other.
 */
export type GitTreeChange = {
  readonly path: string
  readonly status: "added" | "deleted" | "modified"
  readonly additions: number
  readonly deletions: number
  readonly patch: string
}

/**
 * A session as listed by experimental.sessionList, with the fields of Session plus its project. A
 * value of this type can be passed where a Session is expected, but the other direction fails
 * because project is required here.
 */
export type GlobalSession = {
  readonly id: string
  readonly slug: string
  readonly projectID: string
  readonly workspaceID?: string
  readonly directory: string
  readonly path?: string
  readonly parentID?: string
  readonly summary?: {
    readonly additions: number
    readonly deletions: number
    readonly files: number
    /**
     * Counts can be present without the diffs themselves, so show additions, deletions and files
     * on their own and fetch the patches with session.diff when they are needed. An absent list is
     * not proof that nothing changed.
     */
    readonly diffs?: ReadonlyArray<SnapshotFileDiff>
  }
  readonly cost?: number
  readonly tokens?: {
    readonly input: number
    readonly output: number
    readonly reasoning: number
    readonly cache: { readonly read: number; readonly write: number }
  }
  readonly share?: { readonly url: string }
  readonly title: string
  readonly agent?: string
  readonly model?: { readonly id: string; readonly providerID: string; readonly variant?: string }
  readonly version: string
  readonly metadata?: Readonly<Record<string, unknown>>
  /**
   * created and updated are always there, while compacting and archived are optional timestamps.
   * Test them against undefined and not for truthiness, since 0 is a valid number and would count
   * as absent.
   */
  readonly time: {
    readonly created: number
    readonly updated: number
    readonly compacting?: number
    readonly archived?: number
  }
  readonly permission?: PermissionRuleset
  /**
   * Present when a revert is recorded on the session. messageID is the required anchor, and partID
   * narrows it to a place within that message. diff is optional here but required in
   * SessionRevertState, the v2 form.
   */
  readonly revert?: {
    readonly messageID: string
    readonly partID?: string
    readonly snapshot?: string
    readonly diff?: string
  }
  /**
   * The key is always present but its value may be null, so optional chaining works while a test
   * for undefined doesn't catch the empty case. Use session.project?.name, remembering that name
   * may be absent too.
   */
  readonly project: ProjectSummary | null
}

export type ImageAttachmentConfig = {
  readonly auto_resize?: boolean
  readonly max_width?: number
  readonly max_height?: number
  /**
   * Measured on the encoded text and not on the image. Base64 turns each 3 bytes into 4
   * characters, so an image of 3,000,000 bytes needs 4,000,000 here. The width and height limits
   * are independent of this one.
   */
  readonly max_base64_bytes?: number
}

/**
 * Returned by v2.integrationConnectOauth. Its attemptID is what the status, cancel and complete
 * calls put into their paths, so keep it until the attempt is over. mode tells whether a code is
 * part of the flow, which fits the optional code of integrationAttemptComplete.
 */
export type IntegrationAttempt = {
  readonly attemptID: string
  readonly url: string
  readonly instructions: string
  readonly mode: "auto" | "code"
  readonly time: { readonly created: number; readonly expires: number }
}

/**
 * Result of polling an attempt. "pending" is the one status that isn't final by its name; message
 * exists just for "failed". The time object is the same in the four variants, so a countdown to
 * expires can be shown without narrowing.
 */
export type IntegrationAttemptStatus =
  | { readonly status: "pending"; readonly time: { readonly created: number; readonly expires: number } }
  | { readonly status: "complete"; readonly time: { readonly created: number; readonly expires: number } }
  | {
      readonly status: "failed"
      readonly message: string
      readonly time: { readonly created: number; readonly expires: number }
    }
  | { readonly status: "expired"; readonly time: { readonly created: number; readonly expires: number } }

export type IntegrationEnvMethod = { readonly type: "env"; readonly names: ReadonlyArray<string> }

/**
 * One integration with the ways to connect and the connections that exist. Both lists are required
 * and may be empty, so an integration that isn't connected is recognised by connections.length ===
 * 0 and not by a missing field.
 */
export type IntegrationInfo = {
  readonly id: string
  readonly name: string
  readonly methods: ReadonlyArray<IntegrationMethod>
  readonly connections: ReadonlyArray<ConnectionInfo>
}

export type IntegrationInputs = Readonly<Record<string, string>>

export type IntegrationKeyMethod = { readonly type: "key"; readonly label?: string }

/**
 * Three kinds, narrowed by type. The calls that follow differ: a key goes to integrationConnectKey
 * and an OAuth method to integrationConnectOauth, whereas the "env" kind just lists names of
 * variables.
 */
export type IntegrationMethod = IntegrationOAuthMethod | IntegrationKeyMethod | IntegrationEnvMethod

/**
 * The one kind of method with an id, and integrationConnectOauth asks for a methodID. label is
 * required here but optional on a key method. prompts may be missing altogether, so default to an
 * empty list before looping.
 */
export type IntegrationOAuthMethod = {
  readonly id: string
  readonly type: "oauth"
  readonly label: string
  readonly prompts?: ReadonlyArray<IntegrationPrompt>
}

/**
 * A question to put before connecting. The two kinds share key, message and the optional when; the
 * select kind adds options and the text kind a placeholder. The key matches the way
 * IntegrationInputs stores answers, as a record from string to string.
 */
export type IntegrationPrompt = IntegrationTextPrompt | IntegrationSelectPrompt

export type IntegrationSelectPrompt = {
  readonly type: "select"
  readonly key: string
  readonly message: string
  /**
   * label is for display and value for the answer, so the two must not be mixed up when a choice
   * is stored. With { label: "Self-hosted", value: "self" } the answer to keep is "self".
   */
  readonly options: ReadonlyArray<{ readonly label: string; readonly value: string; readonly hint?: string }>
  readonly when?: IntegrationWhen
}

export type IntegrationTextPrompt = {
  readonly type: "text"
  readonly key: string
  readonly message: string
  readonly placeholder?: string
  readonly when?: IntegrationWhen
}

/**
 * A condition written as data. "eq" asks for equality with value and "neq" for a difference, so {
 * key: "kind", op: "neq", value: "self" } holds when the answer kept under kind is "cloud". Values
 * are strings, so a number or boolean has to be compared in its string form.
 */
export type IntegrationWhen = { readonly key: string; readonly op: "eq" | "neq"; readonly value: string }

/**
 * Accepts any object with string keys. The compiler therefore doesn't check that it is a valid
 * schema, and a mistake such as a misspelt keyword shows up only when something interprets it.
 */
export type JSONSchema = Readonly<Record<string, unknown>>

export type LSPStatus = {
  readonly id: string
  readonly name: string
  readonly root: string
  readonly status: "connected" | "error"
}

export type LayoutConfig = "auto" | "stretch"

/**
 * Says which directory, workspace and project an answer is about. Many v2 calls return it next to
 * data, since their location parameter is optional and the caller may not have named one. The
 * project has its own directory, which need not equal the outer one.
 */
export type LocationInfo = {
  readonly directory: string
  readonly workspaceID?: string
  readonly project: { readonly id: string; readonly directory: string }
}

/**
 * The short form for naming a place, without the project. Note that its field is workspaceID,
 * while the location parameter of the v2 calls uses workspace; passing one for the other loses the
 * workspace.
 */
export type LocationRef = { readonly directory: string; readonly workspaceID?: string }

/**
 * Capital letters, unlike the level of app.log, which is written in lower case. Convert the case
 * when passing a configured level on, because "INFO" and "info" are different types to the
 * compiler and different strings at run time.
 */
export type LogLevel = "DEBUG" | "INFO" | "WARN" | "ERROR"

/**
 * Narrow on status before reading error, which exists for "failed" and "needs_client_registration"
 * but not for the other three. mcp.status and mcp.add return a record of these by server name,
 * while authCallback and authAuthenticate return a single one.
 */
export type MCPStatus =
  | MCPStatusConnected
  | MCPStatusDisabled
  | MCPStatusFailed
  | MCPStatusNeedsAuth
  | MCPStatusNeedsClientRegistration

export type MCPStatusConnected = { readonly status: "connected" }

export type MCPStatusDisabled = { readonly status: "disabled" }

export type MCPStatusFailed = { readonly status: "failed"; readonly error: string }

export type MCPStatusNeedsAuth = { readonly status: "needs_auth" }

export type MCPStatusNeedsClientRegistration = { readonly status: "needs_client_registration"; readonly error: string }

/**
 * A server started as a process, as against McpRemoteConfig, which is reached by URL. command is
 * an array of program and arguments, not a shell line. enabled is optional, so an absent value
 * must be told apart from an explicit false.
 */
export type McpLocalConfig = {
  readonly type: "local"
  readonly command: ReadonlyArray<string>
  readonly cwd?: string
  readonly environment?: Readonly<Record<string, string>>
  readonly enabled?: boolean
  readonly timeout?: number
}

/**
 * Each field is optional, so an empty object is valid and still differs from false in
 * McpRemoteConfig: the object form says something about OAuth, even without a client id, and false
 * is a separate choice.
 */
export type McpOAuthConfig = {
  readonly clientId?: string
  readonly clientSecret?: string
  readonly scope?: string
  readonly callbackPort?: number
  readonly redirectUri?: string
}

export type McpRemoteConfig = {
  readonly type: "remote"
  readonly url: string
  readonly headers?: Readonly<Record<string, string>>
  /**
   * Three cases: settings, false, or absent. A test such as if (!config.oauth) lumps false
   * together with undefined, so compare with === false where an explicit refusal matters.
   */
  readonly oauth?: McpOAuthConfig | false
  readonly enabled?: boolean
  readonly timeout?: number
}

/**
 * A value in the record that experimental.resourceList returns. client names the server it belongs
 * to and uri the resource there. ResourceSource needs both pieces of information too, under
 * clientName and uri.
 */
export type McpResource = {
  readonly name: string
  readonly uri: string
  readonly description?: string
  readonly mimeType?: string
  readonly client: string
}

/**
 * Discriminated by role. The message itself holds no text: the session calls return it as info
 * beside a parts array, and the content is in those parts.
 */
export type Message = UserMessage | AssistantMessage

export type MessageAbortedError = { readonly name: "MessageAbortedError"; readonly data: { readonly message: string } }

/**
 * Belongs to the error union of AssistantMessage, but data is unknown here. Generic code that
 * prints error.data.message compiles just for the other members, so this one needs a branch with
 * its own wording.
 */
export type MessageOutputLengthError = { readonly name: "MessageOutputLengthError"; readonly data: unknown }

/**
 * A model inside Provider.models. ModelV2Info covers the same ground differently: capabilities are
 * flags here and lists there, cost is one object here and an array there, and variants is a record
 * here and an array with ids there.
 */
export type Model = {
  readonly id: string
  readonly providerID: string
  readonly api: ProviderApiInfo
  readonly name: string
  readonly family?: string
  readonly capabilities: ProviderCapabilities
  readonly cost: ProviderCost
  readonly limit: ProviderLimit
  readonly status: "alpha" | "beta" | "deprecated" | "active"
  readonly options: Readonly<Record<string, unknown>>
  readonly headers: Readonly<Record<string, string>>
  /**
   * A date as a string, where ModelV2Info has time.released as a number. Sorting models of both
   * kinds together needs a conversion first; comparing a string with a number directly gives NaN
   * for text that isn't numeric, and then each comparison is false.
   */
  readonly release_date: string
  readonly variants?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
}

/**
 * Says how the model is reached, selected by type. "aisdk" needs a package and may omit settings,
 * whereas "native" has no package and must have settings, even if that is an empty object.
 */
export type ModelApi =
  | {
      readonly id: string
      readonly type: "aisdk"
      readonly package: string
      readonly url?: string
      readonly settings?: Readonly<Record<string, unknown>>
    }
  | {
      readonly id: string
      readonly type: "native"
      readonly url?: string
      readonly settings: Readonly<Record<string, unknown>>
    }

/**
 * Modalities are lists of strings, so support is tested with input.includes("image").
 * ProviderModalities uses a boolean for each kind instead. The strings are open, so a reader
 * should ignore kinds it doesn't know.
 */
export type ModelCapabilities = {
  readonly tools: boolean
  readonly input: ReadonlyArray<string>
  readonly output: ReadonlyArray<string>
}

/**
 * One price entry, of which a model has a list. An entry may name a context size under tier or
 * have no tier at all, so code that looks for a price must handle both kinds and must not assume
 * that the first entry fits.
 */
export type ModelCost = {
  readonly tier?: { readonly type: "context"; readonly size: number }
  readonly input: number
  readonly output: number
  readonly cache: { readonly read: number; readonly write: number }
}

/**
 * The pair of id and providerID names a model, and variant refines it. Other places use modelID
 * for the same part, for example UserMessage.model and the input of session.prompt, so a ModelRef
 * can't be passed there unchanged.
 */
export type ModelRef = { readonly id: string; readonly providerID: string; readonly variant?: string }

export type ModelV2Info = {
  readonly id: string
  readonly providerID: string
  readonly family?: string
  readonly name: string
  readonly api: ModelApi
  readonly capabilities: ModelCapabilities
  /**
   * Headers and body values that belong to requests for this model. Each variant below has its own
   * headers and body, which can therefore differ for the same keys. variant here is a single
   * optional name.
   */
  readonly request: {
    readonly headers: Readonly<Record<string, string>>
    readonly body: Readonly<Record<string, unknown>>
    readonly variant?: string
  }
  readonly variants: ReadonlyArray<{
    readonly id: string
    readonly headers: Readonly<Record<string, string>>
    readonly body: Readonly<Record<string, unknown>>
  }>
  readonly time: { readonly released: number }
  readonly cost: ReadonlyArray<ModelCost>
  readonly status: "alpha" | "beta" | "deprecated" | "active"
  readonly enabled: boolean
  /**
   * context and output are required and input is optional. Where input is absent, there is no
   * separate input limit to test against, and comparing with undefined would make each comparison
   * false.
   */
  readonly limit: { readonly context: number; readonly input?: number; readonly output: number }
}

export type MoveSessionDestination = { readonly directory: string }

/**
 * moveChanges is optional, so what happens to uncommitted work should be stated by the caller when
 * it matters. The destination is an object with a directory, leaving the session id as the only
 * other required value.
 */
export type MoveSessionInput = {
  readonly sessionID: string
  readonly destination: MoveSessionDestination
  readonly moveChanges?: boolean
}

/**
 * Selects by type between free text and an answer that follows a schema. UserMessage keeps it
 * under format, and AssistantMessage has structured for a result and StructuredOutputError for a
 * failure.
 */
export type OutputFormat = OutputFormatText | OutputFormatJsonSchema

export type OutputFormatJsonSchema = {
  readonly type: "json_schema"
  readonly schema: JSONSchema
  /**
   * How often to try again is asked for here, while StructuredOutputError reports a count as
   * retries. The names differ, so search for both when following this setting.
   */
  readonly retryCount?: number
}

export type OutputFormatText = { readonly type: "text" }

/**
 * The content of a message, one of twelve kinds. Each has id, sessionID, messageID and a literal
 * in type, so grouping by message works without narrowing. A switch on type should keep a default
 * branch if it has to live through the addition of a kind.
 */
export type Part =
  | TextPart
  | SubtaskPart
  | ReasoningPart
  | FilePart
  | ToolPart
  | StepStartPart
  | StepFinishPart
  | SnapshotPart
  | PatchPart
  | AgentPart
  | RetryPart
  | CompactionPart

/**
 * Names the files touched and a hash, but not the changes themselves. To show the changed lines, a
 * separate source such as session.diff is needed.
 */
export type PatchPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "patch"
  readonly hash: string
  readonly files: ReadonlyArray<string>
}

export type Path = {
  readonly home: string
  readonly state: string
  readonly config: string
  readonly worktree: string
  readonly directory: string
}

export type PermissionAction = "allow" | "deny" | "ask"

export type PermissionActionConfig = "ask" | "allow" | "deny"

/**
 * Three depths are possible. "ask" covers everything with one word, { edit: "deny" } gives an
 * action for a key, and { bash: { "git *": "allow" } } gives one for a pattern below a key. Test
 * typeof for string at both levels before going deeper.
 */
export type PermissionConfig = PermissionActionConfig | Readonly<Record<string, PermissionRuleConfig>>

export type PermissionObjectConfig = Readonly<Record<string, PermissionActionConfig>>

/**
 * Answers a PermissionRequest through permission.reply, whose path names just the request.
 * permission.respond takes the same three words under response instead, and needs the session and
 * permission ids.
 */
export type PermissionReplyBody = { readonly reply: "once" | "always" | "reject"; readonly message?: string }

/**
 * A question waiting for the user, as permission.list gives it. patterns holds what is asked for
 * now, and always is a separate list that belongs to the lasting answer, so a dialog should show
 * the one that fits the button. tool links back to a tool call where there was one.
 */
export type PermissionRequest = {
  readonly id: string
  readonly sessionID: string
  readonly permission: string
  readonly patterns: ReadonlyArray<string>
  readonly metadata: Readonly<Record<string, unknown>>
  readonly always: ReadonlyArray<string>
  readonly tool?: { readonly messageID: string; readonly callID: string }
}

export type PermissionRule = {
  readonly permission: string
  readonly pattern: string
  readonly action: PermissionAction
}

export type PermissionRuleConfig = PermissionActionConfig | PermissionObjectConfig

/**
 * A list and not a map, so two rules with the same permission and pattern can both be in it. Keep
 * the order when copying or merging; sorting could change which of two overlapping rules is met
 * first.
 */
export type PermissionRuleset = ReadonlyArray<PermissionRule>

/**
 * A permission kept for a project. There is no effect among its fields, unlike in
 * PermissionV2Rule. Its id is the sort of value v2.permissionSavedRemove takes, and projectID can
 * serve as the filter of permissionSavedList.
 */
export type PermissionSavedInfo = {
  readonly id: string
  readonly projectID: string
  readonly action: string
  readonly resource: string
}

/**
 * Answer to v2.sessionPermissionCreate. The effect may already be "allow" or "deny"; with "ask"
 * the decision is still open, and the id is what identifies the request in the later get and reply
 * calls.
 */
export type PermissionV2AskResult = { readonly id: string; readonly effect: PermissionV2Effect }

export type PermissionV2Effect = "allow" | "deny" | "ask"

export type PermissionV2Reply = "once" | "always" | "reject"

/**
 * The v2 counterpart of PermissionRequest. permission became action, patterns became resources and
 * always became save, which is optional here. metadata is optional too, so read it with a default.
 */
export type PermissionV2Request = {
  readonly id: string
  readonly sessionID: string
  readonly action: string
  readonly resources: ReadonlyArray<string>
  readonly save?: ReadonlyArray<string>
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly source?: PermissionV2Source
}

export type PermissionV2Rule = {
  readonly action: string
  readonly resource: string
  readonly effect: PermissionV2Effect
}

export type PermissionV2Ruleset = ReadonlyArray<PermissionV2Rule>

/**
 * Just one kind exists, yet type is still required, so code that narrows on it keeps working if
 * the union grows. callID alone names the tool call within the message given by messageID.
 */
export type PermissionV2Source = { readonly type: "tool"; readonly messageID: string; readonly callID: string }

export type Project = {
  readonly id: string
  readonly worktree: string
  /**
   * Either "git" or absent, so absence is how a project without version control appears.
   * project.initGit returns a Project as well, and its result should replace a copy held from
   * before.
   */
  readonly vcs?: "git"
  readonly name?: string
  readonly icon?: { readonly url?: string; readonly override?: string; readonly color?: string }
  readonly commands?: { readonly start?: string }
  readonly time: { readonly created: number; readonly updated: number; readonly initialized?: number }
  readonly sandboxes: ReadonlyArray<string>
}

export type ProjectDirectories = ReadonlyArray<{ readonly directory: string; readonly strategy?: string }>

export type ProjectSummary = { readonly id: string; readonly name?: string; readonly worktree: string }

/**
 * The fields of a project that project.update may change. Ids, the worktree and the times aren't
 * among them. As the fields are optional, send just those meant to change and leave the rest out.
 */
export type ProjectUpdateInput = {
  readonly name?: string
  readonly icon?: { readonly url?: string; readonly override?: string; readonly color?: string }
  readonly commands?: { readonly start?: string }
}

/**
 * The admitted form of a prompt, found in SessionInputAdmitted and in the prompt events. Its files
 * have a required mime, which PromptInput has no field for, so the two aren't interchangeable when
 * an earlier prompt is sent again: the extra field has to be dropped.
 */
export type Prompt = {
  readonly text: string
  readonly files?: ReadonlyArray<PromptFileAttachment>
  readonly agents?: ReadonlyArray<PromptAgentAttachment>
}

export type PromptAgentAttachment = { readonly name: string; readonly source?: PromptSource }

export type PromptFileAttachment = {
  readonly uri: string
  readonly mime: string
  readonly name?: string
  readonly description?: string
  readonly source?: PromptSource
}

/**
 * What v2.sessionPrompt takes. Text is always required, even when files are attached, though an
 * empty string satisfies the type. The message parts of the older session.prompt are replaced here
 * by separate lists for files and agents.
 */
export type PromptInput = {
  readonly text: string
  readonly files?: ReadonlyArray<PromptInputFileAttachment>
  readonly agents?: ReadonlyArray<PromptAgentAttachment>
}

export type PromptInputFileAttachment = {
  readonly uri: string
  readonly name?: string
  readonly description?: string
  readonly source?: PromptSource
}

export type PromptSource = { readonly start: number; readonly end: number; readonly text: string }

/**
 * source tells how the provider came to be known, and env lists names of variables. The record of
 * models is keyed by string, so looking up a name that isn't there gives undefined at run time
 * even where the type promises a Model.
 */
export type Provider = {
  readonly id: string
  readonly name: string
  readonly source: "env" | "config" | "custom" | "api"
  readonly env: ReadonlyArray<string>
  /**
   * May hold a credential in plain text. config.providers and provider.list both return this type,
   * so take care that a whole Provider isn't written to a log or shown on a screen.
   */
  readonly key?: string
  readonly options: Readonly<Record<string, unknown>>
  readonly models: Readonly<Record<string, Model>>
}

export type ProviderAISDK = {
  readonly type: "aisdk"
  readonly package: string
  readonly url?: string
  readonly settings?: Readonly<Record<string, unknown>>
}

/**
 * Like ModelApi but without an id, since it describes the provider and not one of its models. The
 * rule for settings is the same: optional for "aisdk", required for "native".
 */
export type ProviderApi = ProviderAISDK | ProviderNative

export type ProviderApiInfo = {
  readonly id: string
  readonly url: string
  readonly npm: string
  readonly endpoint?: "chat" | "responses" | "messages"
}

/**
 * Result of provider.oauthAuthorize. Show the instructions and open url; mode is called method
 * here and tells whether a code is involved, which corresponds to the optional code of
 * oauthCallback.
 */
export type ProviderAuthAuthorization = {
  readonly url: string
  readonly method: "auto" | "code"
  readonly instructions: string
}

export type ProviderAuthError = {
  readonly name: "ProviderAuthError"
  readonly data: { readonly providerID: string; readonly message: string }
}

/**
 * provider.auth returns an array of these for each provider. They have no id, and oauthAuthorize
 * and oauthCallback take their method as a number, so don't filter or reorder the array without
 * keeping track of the original positions.
 */
export type ProviderAuthMethod = {
  readonly type: "oauth" | "api"
  readonly label: string
  readonly prompts?: ReadonlyArray<
    | {
        readonly type: "text"
        readonly key: string
        readonly message: string
        readonly placeholder?: string
        readonly when?: { readonly key: string; readonly op: "eq" | "neq"; readonly value: string }
      }
    | {
        readonly type: "select"
        readonly key: string
        readonly message: string
        readonly options: ReadonlyArray<{ readonly label: string; readonly value: string; readonly hint?: string }>
        readonly when?: { readonly key: string; readonly op: "eq" | "neq"; readonly value: string }
      }
  >
}

export type ProviderCacheCost = { readonly read: number; readonly write: number }

/**
 * Flags for what a model can do, with input and output each described by a full set of modality
 * flags. toolcall is spelt tool_call in the configuration, so a value copied by name from there
 * would be lost.
 */
export type ProviderCapabilities = {
  readonly temperature: boolean
  readonly reasoning: boolean
  readonly attachment: boolean
  readonly toolcall: boolean
  readonly input: ProviderModalities
  readonly output: ProviderModalities
  readonly interleaved: ProviderInterleaved
}

/**
 * A provider's entry in Config. Each field is optional, which allows an entry that merely changes
 * one thing, such as the base URL. whitelist and blacklist are independent lists, and nothing here
 * prevents a name from being in both.
 */
export type ProviderConfig = {
  readonly api?: string
  readonly name?: string
  readonly env?: ReadonlyArray<string>
  readonly id?: string
  readonly npm?: string
  readonly whitelist?: ReadonlyArray<string>
  readonly blacklist?: ReadonlyArray<string>
  readonly options?: {
    readonly apiKey?: string
    readonly baseURL?: string
    readonly enterpriseUrl?: string
    readonly setCacheKey?: boolean
    /**
     * false is a value of its own besides a number and absence. With a default applied by ??,
     * false survives while undefined is replaced; with || both false and 0 would be replaced by
     * the default.
     */
    readonly timeout?: number | false
    readonly headerTimeout?: number | false
    /**
     * Takes a number or nothing, in contrast to timeout and headerTimeout, which also take false.
     * Passing false here is a type error.
     */
    readonly chunkTimeout?: number
  }
  readonly models?: Readonly<
    Record<
      string,
      {
        /**
         * The surrounding record has its own key for each model, and this id is a separate
         * optional field, so the key and the id may differ. Code that looks a model up has to be
         * clear about which of the two it holds.
         */
        readonly id?: string
        readonly name?: string
        readonly family?: string
        readonly release_date?: string
        readonly attachment?: boolean
        readonly reasoning?: boolean
        readonly temperature?: boolean
        readonly tool_call?: boolean
        readonly interleaved?: boolean | string | { readonly field: string }
        /**
         * When cost is given, input and output must be too. Cache prices are flat fields here,
         * cache_read and cache_write, but sit nested as cache.read and cache.write in
         * ProviderCost, where both are required.
         */
        readonly cost?: {
          readonly input: number
          readonly output: number
          readonly cache_read?: number
          readonly cache_write?: number
          /**
           * A second set of prices in the same shape as the outer one. ProviderCost has a matching
           * field under the name experimentalOver200K, again with the cache prices nested.
           */
          readonly context_over_200k?: {
            readonly input: number
            readonly output: number
            readonly cache_read?: number
            readonly cache_write?: number
          }
        }
        readonly limit?: { readonly context: number; readonly input?: number; readonly output: number }
        readonly modalities?: {
          readonly input?: ReadonlyArray<"text" | "audio" | "image" | "video" | "pdf">
          readonly output?: ReadonlyArray<"text" | "audio" | "image" | "video" | "pdf">
        }
        readonly experimental?: boolean
        readonly status?: "alpha" | "beta" | "deprecated" | "active"
        readonly provider?: { readonly npm?: string; readonly api?: string }
        readonly options?: Readonly<Record<string, unknown>>
        readonly headers?: Readonly<Record<string, string>>
        /**
         * A variant's entry has one optional flag, so the declared use is switching a variant off
         * by name. An empty object is valid as well and sets nothing.
         */
        readonly variants?: Readonly<Record<string, { readonly disabled?: boolean }>>
      }
    >
  >
}

/**
 * Base prices, with further prices in tiers and experimentalOver200K, both optional. Each tier
 * repeats the full set of input, output and cache prices and doesn't state a difference, so a tier
 * replaces the base figures and isn't added to them.
 */
export type ProviderCost = {
  readonly input: number
  readonly output: number
  readonly cache: ProviderCacheCost
  readonly tiers?: ReadonlyArray<ProviderCostTier>
  readonly experimentalOver200K?: { readonly input: number; readonly output: number; readonly cache: ProviderCacheCost }
}

export type ProviderCostTier = {
  readonly input: number
  readonly output: number
  readonly cache: ProviderCacheCost
  readonly tier: { readonly type: "context"; readonly size: number }
}

/**
 * true says no more than that the feature exists, while the object form names the field concerned.
 * Check typeof for an object before reading field. The configuration additionally allows a bare
 * string, which doesn't fit this type.
 */
export type ProviderInterleaved = boolean | { readonly field: ProviderInterleavedField }

export type ProviderInterleavedField = string

export type ProviderLimit = { readonly context: number; readonly input?: number; readonly output: number }

export type ProviderModalities = {
  readonly text: boolean
  readonly audio: boolean
  readonly image: boolean
  readonly video: boolean
  readonly pdf: boolean
}

export type ProviderNative = {
  readonly type: "native"
  readonly url?: string
  readonly settings: Readonly<Record<string, unknown>>
}

/**
 * Extra headers and body values for requests to a provider; AgentV2Info has one as well. Both
 * records are required but may be empty, so they can be spread without a test. Header names are
 * case-insensitive in HTTP, but the keys of this record are not.
 */
export type ProviderRequest = {
  readonly headers: Readonly<Record<string, string>>
  readonly body: Readonly<Record<string, unknown>>
}

/**
 * Lists no models, unlike Provider; those come from v2.modelList and are matched by providerID.
 * disabled is optional, so an absent flag and false should be treated alike when the list is
 * filtered.
 */
export type ProviderV2Info = {
  readonly id: string
  readonly integrationID?: string
  readonly name: string
  readonly disabled?: boolean
  readonly api: ProviderApi
  readonly request: ProviderRequest
}

/**
 * A terminal process. exitCode is optional and should be tested against undefined, because 0 is
 * the usual code of success and is falsy. pid stays in the object also when status is "exited",
 * and by then may no longer name this process.
 */
export type Pty = {
  readonly id: string
  readonly title: string
  readonly command: string
  readonly args: ReadonlyArray<string>
  readonly cwd: string
  readonly status: "running" | "exited"
  readonly pid: number
  readonly exitCode?: number
}

/**
 * ticket is the token for the WebSocket connection. expires_in by its form is a span of time and
 * not a moment, so note the time of receipt in order to know when it runs out.
 */
export type PtyConnectToken = { readonly ticket: string; readonly expires_in: number }

/**
 * The answer to one question is a list, even where a single choice is allowed: ["Yes"] and not
 * "Yes". An empty list is valid to the type and says that nothing was chosen.
 */
export type QuestionAnswer = ReadonlyArray<string>

/**
 * Options have no separate value, just a label and a description. multiple and custom are optional
 * flags, so treat an absent one on purpose and not by accident when building the dialog.
 */
export type QuestionInfo = {
  readonly question: string
  readonly header: string
  readonly options: ReadonlyArray<QuestionOption>
  readonly multiple?: boolean
  readonly custom?: boolean
}

export type QuestionOption = { readonly label: string; readonly description: string }

/**
 * Holds one list of strings for each question, so the reply to two questions may be [["Yes"],
 * ["red", "blue"]]. The answers don't name their questions, so their position is the only link and
 * unanswered ones mustn't be left out of the array.
 */
export type QuestionReply = { readonly answers: ReadonlyArray<QuestionAnswer> }

/**
 * May hold several questions that are answered together by a single question.reply with this
 * request's id. question.reject needs just the id. tool is present when the questions are tied to
 * a tool call.
 */
export type QuestionRequest = {
  readonly id: string
  readonly sessionID: string
  readonly questions: ReadonlyArray<QuestionInfo>
  readonly tool?: QuestionTool
}

export type QuestionTool = { readonly messageID: string; readonly callID: string }

export type QuestionV2Answer = ReadonlyArray<string>

export type QuestionV2Info = {
  readonly question: string
  readonly header: string
  readonly options: ReadonlyArray<QuestionV2Option>
  readonly multiple?: boolean
  readonly custom?: boolean
}

export type QuestionV2Option = { readonly label: string; readonly description: string }

export type QuestionV2Reply = { readonly answers: ReadonlyArray<QuestionV2Answer> }

/**
 * Answered through v2.sessionQuestionReply, which needs the session id in addition to the request
 * id, unlike question.reply. Both are fields of this type, so keep the whole request until the
 * answer is sent.
 */
export type QuestionV2Request = {
  readonly id: string
  readonly sessionID: string
  readonly questions: ReadonlyArray<QuestionV2Info>
  readonly tool?: QuestionV2Tool
}

export type QuestionV2Tool = { readonly messageID: string; readonly callID: string }

export type Range = {
  readonly start: { readonly line: number; readonly character: number }
  readonly end: { readonly line: number; readonly character: number }
}

export type ReasoningPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "reasoning"
  readonly text: string
  readonly metadata?: Readonly<Record<string, unknown>>
  /**
   * start is required and end optional, so a part may be read while the reasoning is still going
   * on. TextPart differs in that its whole time object is optional.
   */
  readonly time: { readonly start: number; readonly end?: number }
}

export type ReferenceGitSource = {
  readonly type: "git"
  readonly repository: string
  readonly branch?: string
  readonly description?: string
  readonly hidden?: boolean
}

/**
 * A reference as v2.referenceList gives it. path is where it is found and is present for both
 * kinds of source, so readers of files need not look at source at all. The details of origin, such
 * as repository and branch, are inside source.
 */
export type ReferenceInfo = {
  readonly name: string
  readonly path: string
  readonly description?: string
  readonly hidden?: boolean
  readonly source: ReferenceSource
}

export type ReferenceLocalSource = {
  readonly type: "local"
  readonly path: string
  readonly description?: string
  readonly hidden?: boolean
}

export type ReferenceSource = ReferenceLocalSource | ReferenceGitSource

export type ResourceSource = {
  readonly text: FilePartSourceText
  readonly type: "resource"
  readonly clientName: string
  readonly uri: string
}

/**
 * Records a failed attempt within a message, with its number and the APIError. Other kinds of
 * error don't fit here. Several of these can be among the parts of one message, so use attempt to
 * order them.
 */
export type RetryPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "retry"
  readonly attempt: number
  readonly error: APIError
  readonly time: { readonly created: number }
}

export type ServerConfig = {
  readonly port?: number
  readonly hostname?: string
  readonly mdns?: boolean
  readonly mdnsDomain?: string
  readonly cors?: ReadonlyArray<string>
}

/**
 * The result of most calls in the session group. Much is optional, including cost and tokens,
 * which SessionV2Info requires, so sums over sessions need a default of 0 to avoid NaN.
 */
export type Session = {
  readonly id: string
  readonly slug: string
  readonly projectID: string
  readonly workspaceID?: string
  readonly directory: string
  readonly path?: string
  readonly parentID?: string
  readonly summary?: {
    readonly additions: number
    readonly deletions: number
    readonly files: number
    readonly diffs?: ReadonlyArray<SnapshotFileDiff>
  }
  readonly cost?: number
  readonly tokens?: {
    readonly input: number
    readonly output: number
    readonly reasoning: number
    readonly cache: { readonly read: number; readonly write: number }
  }
  readonly share?: { readonly url: string }
  readonly title: string
  readonly agent?: string
  readonly model?: { readonly id: string; readonly providerID: string; readonly variant?: string }
  readonly version: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: {
    readonly created: number
    readonly updated: number
    readonly compacting?: number
    readonly archived?: number
  }
  readonly permission?: PermissionRuleset
  readonly revert?: {
    readonly messageID: string
    readonly partID?: string
    readonly snapshot?: string
    readonly diff?: string
  }
}

/**
 * How a prompt joins a session that may be at work. It is optional when sent with v2.sessionPrompt
 * but always present in SessionInputAdmitted and in the events, so read the choice that took
 * effect from there.
 */
export type SessionDelivery = "steer" | "queue"

/**
 * The events that v2.sessionHistory returns. They share an envelope of id, type and data, and data
 * always has timestamp and sessionID, so logging and grouping work before narrowing. Switch on
 * type for the rest. No event for a piece of text exists here: texts come whole in the ended
 * events.
 */
export type SessionDurableEvent =
  | SessionNextAgentSwitched
  | SessionNextModelSwitched
  | SessionNextMoved
  | SessionNextPrompted
  | SessionNextPromptAdmitted
  | SessionNextContextUpdated
  | SessionNextSynthetic
  | SessionNextShellStarted
  | SessionNextShellEnded
  | SessionNextStepStarted
  | SessionNextStepEnded
  | SessionNextStepFailed
  | SessionNextTextStarted
  | SessionNextTextEnded
  | SessionNextToolInputStarted
  | SessionNextToolInputEnded
  | SessionNextToolCalled
  | SessionNextToolProgress
  | SessionNextToolSuccess
  | SessionNextToolFailed
  | SessionNextReasoningStarted
  | SessionNextReasoningEnded
  | SessionNextRetried
  | SessionNextCompactionStarted
  | SessionNextCompactionEnded
  | SessionNextRevertStaged
  | SessionNextRevertCleared
  | SessionNextRevertCommitted

export type SessionErrorUnknown = { readonly type: "unknown"; readonly message: string }

/**
 * One page of events. hasMore says whether to ask again, and sessionHistory takes a number as
 * after for the next page. An empty data array doesn't by itself tell that the end is reached; go
 * by the flag.
 */
export type SessionHistory = { readonly data: ReadonlyArray<SessionDurableEvent>; readonly hasMore: boolean }

/**
 * Confirms that a prompt was accepted, not that it was answered. admittedSeq is a sequence number
 * and timeCreated a time, so don't compare one with the other. The answer shows up later in the
 * session's messages or events.
 */
export type SessionInputAdmitted = {
  readonly id: string
  readonly sessionID: string
  readonly prompt: Prompt
  readonly delivery: SessionDelivery
  readonly admittedSeq: number
  readonly timeCreated: number
}

/**
 * Eight kinds of entry in a v2 conversation, told apart by type and not by role as Message is.
 * Besides user and assistant there are entries for switches of agent or model, shell runs and
 * compactions, so a renderer can't assume two speakers.
 */
export type SessionMessage =
  | SessionMessageAgentSwitched
  | SessionMessageModelSwitched
  | SessionMessageUser
  | SessionMessageSynthetic
  | SessionMessageSystem
  | SessionMessageShell
  | SessionMessageAssistant
  | SessionMessageCompaction

export type SessionMessageAgentSwitched = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly created: number }
  readonly type: "agent-switched"
  readonly agent: string
}

/**
 * Holds its content inline, whereas AssistantMessage keeps it in separate parts. The array mixes
 * text, reasoning and tool entries, and its order is the order to show. error, cost and tokens are
 * optional, so an answer that isn't finished also fits.
 */
export type SessionMessageAssistant = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly created: number; readonly completed?: number }
  readonly type: "assistant"
  readonly agent: string
  readonly model: ModelRef
  readonly content: ReadonlyArray<
    SessionMessageAssistantText | SessionMessageAssistantReasoning | SessionMessageAssistantTool
  >
  /**
   * start and end name states before and after, and files lists paths. Each is optional by itself,
   * so a comparison of the two states needs a check that both are there.
   */
  readonly snapshot?: { readonly start?: string; readonly end?: string; readonly files?: ReadonlyArray<string> }
  readonly finish?: string
  readonly cost?: number
  readonly tokens?: {
    readonly input: number
    readonly output: number
    readonly reasoning: number
    readonly cache: { readonly read: number; readonly write: number }
  }
  readonly error?: SessionErrorUnknown
}

export type SessionMessageAssistantReasoning = {
  readonly type: "reasoning"
  readonly id: string
  readonly text: string
  readonly providerMetadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
  readonly time?: { readonly created: number; readonly completed?: number }
}

export type SessionMessageAssistantText = { readonly type: "text"; readonly id: string; readonly text: string }

/**
 * One tool call, with what happened to it in state. The time fields give a second view of its
 * course: created is always there, while ran, completed and pruned are optional. Decide on
 * state.status and use the times just for display.
 */
export type SessionMessageAssistantTool = {
  readonly type: "tool"
  readonly id: string
  readonly name: string
  /**
   * executed says whether the provider ran the tool itself. metadata and resultMetadata are
   * separate records, one for the call and one for its result, each grouped by a first key before
   * the actual values.
   */
  readonly provider?: {
    readonly executed: boolean
    readonly metadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
    readonly resultMetadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
  }
  readonly state:
    | SessionMessageToolStatePending
    | SessionMessageToolStateRunning
    | SessionMessageToolStateCompleted
    | SessionMessageToolStateError
  readonly time: {
    readonly created: number
    readonly ran?: number
    readonly completed?: number
    readonly pruned?: number
  }
}

/**
 * Takes the place of older conversation: summary and recent are two texts and both are required.
 * The ended event of a compaction has the same content, but names the first one text.
 */
export type SessionMessageCompaction = {
  readonly type: "compaction"
  readonly reason: "auto" | "manual"
  readonly summary: string
  readonly recent: string
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly created: number }
}

export type SessionMessageModelSwitched = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly created: number }
  readonly type: "model-switched"
  readonly model: ModelRef
}

export type SessionMessageShell = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly created: number; readonly completed?: number }
  readonly type: "shell"
  readonly callID: string
  readonly command: string
  readonly output: string
}

/**
 * Text that entered the conversation without being typed by the user. Among the eight message
 * kinds it is the one with a sessionID, so generic code can't rely on finding that field.
 */
export type SessionMessageSynthetic = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly created: number }
  readonly sessionID: string
  readonly text: string
  readonly type: "synthetic"
}

export type SessionMessageSystem = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly created: number }
  readonly type: "system"
  readonly text: string
}

/**
 * result is optional and unknown, whereas content and structured are required. Show content, which
 * is a list of texts and files, and read structured when a tool is known by name. Output may also
 * be spread over files named in outputPaths.
 */
export type SessionMessageToolStateCompleted = {
  readonly status: "completed"
  readonly input: Readonly<Record<string, unknown>>
  readonly attachments?: ReadonlyArray<PromptFileAttachment>
  readonly content: ReadonlyArray<
    | { readonly type: "text"; readonly text: string }
    | { readonly type: "file"; readonly uri: string; readonly mime: string; readonly name?: string }
  >
  readonly outputPaths?: ReadonlyArray<string>
  readonly structured: Readonly<Record<string, unknown>>
  readonly result?: unknown
}

/**
 * Keeps the content and structured data beside the error, so output made before the failure isn't
 * lost. Show both and don't replace the output by the message.
 */
export type SessionMessageToolStateError = {
  readonly status: "error"
  readonly input: Readonly<Record<string, unknown>>
  readonly content: ReadonlyArray<
    | { readonly type: "text"; readonly text: string }
    | { readonly type: "file"; readonly uri: string; readonly mime: string; readonly name?: string }
  >
  readonly structured: Readonly<Record<string, unknown>>
  readonly error: SessionErrorUnknown
  readonly result?: unknown
}

/**
 * input is a string here but a record in the running, completed and error states. The text may be
 * incomplete JSON while it still arrives, so don't parse it without handling failure; narrow on
 * status first.
 */
export type SessionMessageToolStatePending = { readonly status: "pending"; readonly input: string }

export type SessionMessageToolStateRunning = {
  readonly status: "running"
  readonly input: Readonly<Record<string, unknown>>
  readonly structured: Readonly<Record<string, unknown>>
  readonly content: ReadonlyArray<
    | { readonly type: "text"; readonly text: string }
    | { readonly type: "file"; readonly uri: string; readonly mime: string; readonly name?: string }
  >
}

export type SessionMessageUser = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly created: number }
  readonly text: string
  readonly files?: ReadonlyArray<PromptFileAttachment>
  readonly agents?: ReadonlyArray<PromptAgentAttachment>
  readonly type: "user"
}

/**
 * A page of messages with cursors in both directions. Cursors are opaque strings to pass back as
 * cursor, and a missing one means there is none to go on with in that direction.
 */
export type SessionMessagesResponse = {
  readonly data: ReadonlyArray<SessionMessage>
  readonly cursor: { readonly previous?: string; readonly next?: string }
}

/**
 * The agent from here on is the one in data.agent. The event names the new agent but not the old
 * one, so showing "from A to B" needs the state kept from earlier events.
 */
export type SessionNextAgentSwitched = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.agent.switched"
  /**
   * Gives the event its place in an ordered series: seq counts within aggregateID, so two numbers
   * can be compared just when their aggregateID is the same. It is optional, so don't sort by it
   * without a fallback.
   */
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly agent: string
  }
}

/**
 * Closes what the started event opened; the two share messageID and reason. text and recent come
 * with this event alone, so nothing can be shown as a summary at the start.
 */
export type SessionNextCompactionEnded = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.compaction.ended"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly reason: "auto" | "manual"
    readonly text: string
    readonly recent: string
  }
}

export type SessionNextCompactionStarted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.compaction.started"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly reason: "auto" | "manual"
  }
}

/**
 * Its text is a plain string and has its own messageID, like a synthetic entry, but the type
 * literal keeps the two apart. Treating both as user text would put words into the user's mouth.
 */
export type SessionNextContextUpdated = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.context.updated"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly text: string
  }
}

export type SessionNextModelSwitched = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.model.switched"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly model: ModelRef
  }
}

/**
 * Two locations can occur. The optional one in the envelope belongs to the event, while
 * data.location is required and is part of what is told about the move. subdirectory refines the
 * latter. Read the one inside data to follow the session.
 */
export type SessionNextMoved = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.moved"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly location: LocationRef
    readonly subdirectory?: string
  }
}

/**
 * Has the same data as SessionNextPrompted, so just type tells the two stages apart. Both can
 * appear for the same messageID; a view that adds an entry for each would show the prompt twice.
 */
export type SessionNextPromptAdmitted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.prompt.admitted"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly prompt: Prompt
    readonly delivery: SessionDelivery
  }
}

export type SessionNextPrompted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.prompted"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly prompt: Prompt
    readonly delivery: SessionDelivery
  }
}

/**
 * Brings the full text of the reasoning. It is matched with its start by reasoningID, within the
 * message named by assistantMessageID. providerMetadata may be on both events, so decide which one
 * wins when they are merged.
 */
export type SessionNextReasoningEnded = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.reasoning.ended"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly reasoningID: string
    readonly text: string
    readonly providerMetadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
  }
}

export type SessionNextReasoningStarted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.reasoning.started"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly reasoningID: string
    readonly providerMetadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
  }
}

/**
 * Tells of another attempt without naming a message, so it can only be tied to the session.
 * attempt is a number given by the sender; don't count the events in its place, since a reader may
 * have joined late.
 */
export type SessionNextRetried = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.retried"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly attempt: number
    readonly error: SessionNextRetry_error
  }
}

/**
 * The flat twin of the data in APIError. To use one renderer for both, pass this object directly
 * and error.data for the other.
 */
export type SessionNextRetry_error = {
  readonly message: string
  readonly statusCode?: number
  readonly isRetryable: boolean
  readonly responseHeaders?: Readonly<Record<string, string>>
  readonly responseBody?: string
  readonly metadata?: Readonly<Record<string, string>>
}

/**
 * Ends a staged revert without applying it. It names just the session, so a reader must drop
 * whatever staged state it holds for that session.
 */
export type SessionNextRevertCleared = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.revert.cleared"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: { readonly timestamp: number; readonly sessionID: string }
}

/**
 * The staged revert has become final. messageID says where, but diff and files aren't repeated, so
 * take them from the staged event if they are still to be shown.
 */
export type SessionNextRevertCommitted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.revert.committed"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: { readonly timestamp: number; readonly sessionID: string; readonly messageID: string }
}

/**
 * Brings the complete SessionRevertState, which can simply replace an earlier one.
 * v2.sessionRevertStage returns the same state to the caller, so the caller may see it twice.
 */
export type SessionNextRevertStaged = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.revert.staged"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: { readonly timestamp: number; readonly sessionID: string; readonly revert: SessionRevertState }
}

/**
 * Names no message, just callID. The message it belongs to is in the started event with the same
 * callID, so a reader has to keep that pair or it can't place the output.
 */
export type SessionNextShellEnded = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.shell.ended"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly callID: string
    readonly output: string
  }
}

export type SessionNextShellStarted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.shell.started"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly callID: string
    readonly command: string
  }
}

/**
 * Cost and tokens are for this step, so the figures of a message with several steps need adding:
 * steps of 0.02 and 0.03 make 0.05. A step that fails has its own event without these figures.
 */
export type SessionNextStepEnded = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.step.ended"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly finish: string
    readonly cost: number
    readonly tokens: {
      readonly input: number
      readonly output: number
      readonly reasoning: number
      readonly cache: { readonly read: number; readonly write: number }
    }
    readonly snapshot?: string
    readonly files?: ReadonlyArray<string>
  }
}

/**
 * The alternative to the ended event for a step that was started. Code that shows work in progress
 * has to stop on either of the two, or it would wait for good after a failure.
 */
export type SessionNextStepFailed = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.step.failed"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly error: SessionErrorUnknown
  }
}

/**
 * Opens a step of an assistant message and fixes the agent and model used for it. Several steps
 * may share assistantMessageID, so don't make a new message each time without looking for an
 * existing one.
 */
export type SessionNextStepStarted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.step.started"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly agent: string
    readonly model: ModelRef
    readonly snapshot?: string
  }
}

export type SessionNextSynthetic = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.synthetic"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly messageID: string
    readonly text: string
  }
}

/**
 * Holds the whole text, so a reader that missed the started event can still build the entry.
 * textID tells several texts within one assistant message apart; assistantMessageID alone isn't
 * enough.
 */
export type SessionNextTextEnded = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.text.ended"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly textID: string
    readonly text: string
  }
}

export type SessionNextTextStarted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.text.started"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly textID: string
  }
}

/**
 * The input is now a parsed record, where the input events before it deal in text.
 * provider.executed is required here, so it is known from this point who runs the tool. callID
 * connects this with the progress, success and failure events.
 */
export type SessionNextToolCalled = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.tool.called"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly callID: string
    readonly tool: string
    readonly input: Readonly<Record<string, unknown>>
    readonly provider: {
      readonly executed: boolean
      readonly metadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
    }
  }
}

/**
 * One of the two ends of a call, the other being success. It has no content or structured data,
 * unlike SessionMessageToolStateError, so output already seen through progress events must be kept
 * and not cleared.
 */
export type SessionNextToolFailed = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.tool.failed"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly callID: string
    readonly error: SessionErrorUnknown
    readonly result?: unknown
    readonly provider: {
      readonly executed: boolean
      readonly metadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
    }
  }
}

/**
 * The text is the raw input as a string. The call event that has the same callID offers it as a
 * record, which is the better source for reading single values.
 */
export type SessionNextToolInputEnded = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.tool.input.ended"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly callID: string
    readonly text: string
  }
}

/**
 * The tool's name is in data.name here but in data.tool of the called event. A reader that handles
 * both has to look at different fields for the same piece of information.
 */
export type SessionNextToolInputStarted = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.tool.input.started"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly callID: string
    readonly name: string
  }
}

/**
 * structured and content are complete fields of the event and not marked as differences. They have
 * the same shape as in the running state, which lets a reader put them into that state directly.
 */
export type SessionNextToolProgress = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.tool.progress"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly callID: string
    readonly structured: Readonly<Record<string, unknown>>
    readonly content: ReadonlyArray<
      | { readonly type: "text"; readonly text: string }
      | { readonly type: "file"; readonly uri: string; readonly mime: string; readonly name?: string }
    >
  }
}

/**
 * Supplies what the completed state of a tool needs: structured, content, optional output paths
 * and result. Input isn't repeated, so the record from the called event has to be carried over
 * when the state is replaced.
 */
export type SessionNextToolSuccess = {
  readonly id: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly type: "session.next.tool.success"
  readonly durable?: { readonly aggregateID: string; readonly seq: number; readonly version: number }
  readonly location?: LocationRef
  readonly data: {
    readonly timestamp: number
    readonly sessionID: string
    readonly assistantMessageID: string
    readonly callID: string
    readonly structured: Readonly<Record<string, unknown>>
    readonly content: ReadonlyArray<
      | { readonly type: "text"; readonly text: string }
      | { readonly type: "file"; readonly uri: string; readonly mime: string; readonly name?: string }
    >
    readonly outputPaths?: ReadonlyArray<string>
    readonly result?: unknown
    readonly provider: {
      readonly executed: boolean
      readonly metadata?: Readonly<Record<string, Readonly<Record<string, unknown>>>>
    }
  }
}

/**
 * The v2 form of a revert that is prepared but can still be cleared. diff is required, while files
 * may be missing, so fall back on the single diff text when there is no list by file.
 */
export type SessionRevertState = {
  readonly messageID: string
  readonly snapshot?: string
  readonly diff: string
  readonly files?: ReadonlyArray<GitTreeChange>
}

/**
 * Values in the record that session.status returns by session id. "retry" isn't idle: it waits for
 * another attempt and has its own fields, so code that shows an activity sign should include it
 * with "busy". Looking up an unknown session gives undefined.
 */
export type SessionStatus =
  | { readonly type: "idle" }
  | {
      readonly type: "retry"
      readonly attempt: number
      readonly message: string
      /**
       * Present when there is something the user can do about the cause. It has a message of its
       * own besides the outer one, and link is optional, so the label can't always lead somewhere.
       */
      readonly action?: {
        readonly reason: string
        readonly provider: string
        readonly title: string
        readonly message: string
        readonly label: string
        readonly link?: string
      }
      readonly next: number
    }
  | { readonly type: "busy" }

/**
 * Element of v2.sessionList. Cost and tokens are always present here, and directory and
 * workspaceID from Session are inside location. There is no slug, version or share, so links built
 * from those need the older type.
 */
export type SessionV2Info = {
  readonly id: string
  readonly parentID?: string
  readonly projectID: string
  readonly agent?: string
  readonly model?: ModelRef
  readonly cost: number
  readonly tokens: {
    readonly input: number
    readonly output: number
    readonly reasoning: number
    readonly cache: { readonly read: number; readonly write: number }
  }
  readonly time: { readonly created: number; readonly updated: number; readonly archived?: number }
  readonly title: string
  readonly location: LocationRef
  readonly subpath?: string
  readonly revert?: SessionRevertState
}

export type SessionsResponse = {
  readonly data: ReadonlyArray<SessionV2Info>
  readonly cursor: { readonly previous?: string; readonly next?: string }
}

export type ShellItem = { readonly path: string; readonly name: string; readonly acceptable: boolean }

export type Skill = {
  readonly name: string
  readonly description?: string
  readonly location: string
  readonly content: string
}

/**
 * Like Skill, with the addition of the optional slash flag. Since that flag is the sole difference
 * and is optional, a Skill also satisfies this type; the compiler won't notice if one is passed by
 * mistake.
 */
export type SkillV2Info = {
  readonly name: string
  readonly description?: string
  readonly slash?: boolean
  readonly location: string
  readonly content: string
}

/**
 * One file's change with its patch always included. VcsFileDiff is the looser form, where patch
 * and status may be missing, so these can be passed where those are expected but not the other way
 * round.
 */
export type SnapshotFileDiff = {
  readonly file: string
  readonly patch: string
  readonly additions: number
  readonly deletions: number
  readonly status: "added" | "deleted" | "modified"
}

export type SnapshotPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "snapshot"
  readonly snapshot: string
}

/**
 * Closes a step within the parts of a message, with the usage of that step. StepStartPart has no
 * shared step id to match it by, so pairing relies on the order of the parts.
 */
export type StepFinishPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "step-finish"
  readonly reason: string
  readonly snapshot?: string
  readonly cost: number
  readonly tokens: {
    readonly total?: number
    readonly input: number
    readonly output: number
    readonly reasoning: number
    readonly cache: { readonly read: number; readonly write: number }
  }
}

export type StepStartPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "step-start"
  readonly snapshot?: string
}

/**
 * Tells that no valid structured answer came about, and after how many retries. It is found in the
 * error of an assistant message, so check that before reading structured.
 */
export type StructuredOutputError = {
  readonly name: "StructuredOutputError"
  readonly data: { readonly message: string; readonly retries: number }
}

/**
 * Work handed to another agent: prompt is the task and description a short account of it. Its
 * model uses providerID and modelID, and without one the part doesn't say which model applies.
 */
export type SubtaskPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "subtask"
  readonly prompt: string
  readonly description: string
  readonly agent: string
  readonly model?: { readonly providerID: string; readonly modelID: string }
  readonly command?: string
}

export type SubtaskPartInput = {
  readonly id?: string
  readonly type: "subtask"
  readonly prompt: string
  readonly description: string
  readonly agent: string
  readonly model?: { readonly providerID: string; readonly modelID: string }
  readonly command?: string
}

/**
 * Points into a file by path and range and adds the name of the symbol. kind is a bare number, so
 * showing a word for it needs a table that the type doesn't provide.
 */
export type SymbolSource = {
  readonly text: FilePartSourceText
  readonly type: "symbol"
  readonly path: string
  readonly range: Range
  readonly name: string
  readonly kind: number
}

export type TextPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "text"
  readonly text: string
  /**
   * synthetic and ignored are independent flags, and both may be missing. Filter on them when
   * collecting what the user really typed, or the result will include text that was added in other
   * ways.
   */
  readonly synthetic?: boolean
  readonly ignored?: boolean
  readonly time?: { readonly start: number; readonly end?: number }
  readonly metadata?: Readonly<Record<string, unknown>>
}

export type TextPartInput = {
  readonly id?: string
  readonly type: "text"
  readonly text: string
  readonly synthetic?: boolean
  readonly ignored?: boolean
  readonly time?: { readonly start: number; readonly end?: number }
  readonly metadata?: Readonly<Record<string, unknown>>
}

/**
 * status and priority are plain strings, so the compiler can't check that a switch covers the
 * possible values. Keep a default branch that shows the text as it is.
 */
export type Todo = { readonly content: string; readonly status: string; readonly priority: string }

export type ToolIDs = ReadonlyArray<string>

export type ToolList = ReadonlyArray<ToolListItem>

/**
 * parameters is unknown here. It has to be checked before it is used as a JSONSchema, even if it
 * looks like one. tool.list needs a provider and a model, so the list may differ between models.
 */
export type ToolListItem = { readonly id: string; readonly description: string; readonly parameters: unknown }

/**
 * A tool call in the older message parts. callID is separate from the part's own id: the first
 * links to requests such as PermissionRequest.tool, the second names the part for part.update and
 * part.delete.
 */
export type ToolPart = {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly type: "tool"
  readonly callID: string
  readonly tool: string
  readonly state: ToolState
  readonly metadata?: Readonly<Record<string, unknown>>
}

export type ToolState = ToolStatePending | ToolStateRunning | ToolStateCompleted | ToolStateError

/**
 * Has the output as one string, where the v2 state has a list of content entries. start and end
 * are both required, so a duration is always computable: 200 and 950 give 750. compacted is a
 * further optional time.
 */
export type ToolStateCompleted = {
  readonly status: "completed"
  readonly input: Readonly<Record<string, unknown>>
  readonly output: string
  readonly title: string
  readonly metadata: Readonly<Record<string, unknown>>
  readonly time: { readonly start: number; readonly end: number; readonly compacted?: number }
  readonly attachments?: ReadonlyArray<FilePart>
}

export type ToolStateError = {
  readonly status: "error"
  readonly input: Readonly<Record<string, unknown>>
  readonly error: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly start: number; readonly end: number }
}

/**
 * Has both the parsed input and the raw text. It has no time at all, unlike the other three
 * states, so a running clock can start only with the next one.
 */
export type ToolStatePending = {
  readonly status: "pending"
  readonly input: Readonly<Record<string, unknown>>
  readonly raw: string
}

export type ToolStateRunning = {
  readonly status: "running"
  readonly input: Readonly<Record<string, unknown>>
  readonly title?: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly time: { readonly start: number }
}

/**
 * A request waiting for the terminal interface, fetched by tui.controlNext. body is unknown and
 * depends on path, so check path first. The reply goes to controlResponse, which has no field for
 * naming the request it answers.
 */
export type TuiRequest = { readonly path: string; readonly body: unknown }

export type UnknownError = {
  readonly name: "UnknownError"
  readonly data: { readonly message: string; readonly ref?: string }
}

/**
 * The asking half of Message. agent and model are required here and record what the message was
 * sent with. If summary is present its diffs are too, though the list may be empty.
 */
export type UserMessage = {
  readonly id: string
  readonly sessionID: string
  readonly role: "user"
  readonly time: { readonly created: number }
  readonly format?: OutputFormat
  readonly summary?: {
    readonly title?: string
    readonly body?: string
    readonly diffs: ReadonlyArray<SnapshotFileDiff>
  }
  readonly agent: string
  readonly model: { readonly providerID: string; readonly modelID: string; readonly variant?: string }
  readonly system?: string
  readonly tools?: Readonly<Record<string, boolean>>
}

export type VcsApplyInput = { readonly patch: string }

/**
 * The outcome is in the body: a successful call may still report applied as false. Check this flag
 * and don't take the absence of an exception as proof that the patch is in place.
 */
export type VcsApplyResult = { readonly applied: boolean }

/**
 * patch and status may be missing, so don't split patch into lines without a default. The counts
 * are always there and are enough for an overview.
 */
export type VcsFileDiff = {
  readonly file: string
  readonly patch?: string
  readonly additions: number
  readonly deletions: number
  readonly status?: "added" | "deleted" | "modified"
}

export type VcsFileStatus = {
  readonly file: string
  readonly additions: number
  readonly deletions: number
  readonly status: "added" | "deleted" | "modified"
}

export type VcsInfo = { readonly branch?: string; readonly default_branch?: string }

/**
 * branch and directory are always present as keys but may be null, which calls for a test against
 * null. experimental.workspaceCreate takes branch as optional and nullable, so what was left out
 * there is read as null or a name here.
 */
export type Workspace = {
  readonly id: string
  readonly type: string
  readonly name: string
  readonly branch: string | null
  readonly directory: string | null
  /**
   * In TypeScript unknown already includes null, so the union is no narrower or wider than
   * unknown. Check the value fully before use, null included.
   */
  readonly extra: unknown | null
  readonly projectID: string
  readonly timeUsed: number
}

/**
 * Tells the state of the event connection of a workspace, not of the workspace itself.
 * experimental.workspaceStatus returns these as a list, to be joined with the workspaces by
 * workspaceID.
 */
export type WorkspaceEventConnectionStatus = {
  readonly workspaceID: string
  readonly status: "connected" | "connecting" | "disconnected" | "error"
}

/**
 * The result of creating a worktree. worktree.list returns plain strings instead, and removal and
 * reset take a directory, so keep directory and not just the name.
 */
export type Worktree = { readonly name: string; readonly branch?: string; readonly directory: string }

/**
 * Both fields are optional, so an empty object asks for a worktree without a name of the caller's
 * own. Read the name and directory from the Worktree that comes back.
 */
export type WorktreeCreateInput = { readonly name?: string; readonly startCommand?: string }

export type WorktreeRemoveInput = { readonly directory: string }

export type WorktreeResetInput = { readonly directory: string }

/** The server's endpoints by group and name. */
export const operations = {
  auth: {
    /** Set auth credentials */
    set: operation<{ readonly providerID: string } & Auth, boolean>("PUT", "/auth/{providerID}"),
    /** Remove auth credentials */
    remove: operation<{ readonly providerID: string }, boolean>("DELETE", "/auth/{providerID}"),
  },
  app: {
    /** Write log */
    log: operation<
      {
        readonly service: string
        /**
         * Lower-case words, unlike LogLevel in the configuration. "warn" is the short spelling,
         * which also differs from the "warning" of the toast variants.
         */
        readonly level: "debug" | "info" | "error" | "warn"
        readonly message: string
        readonly extra?: Readonly<Record<string, unknown>>
      },
      boolean
    >("POST", "/log"),
    /** List agents */
    agents: operation<object, ReadonlyArray<Agent>>("GET", "/agent"),
    /** List skills */
    skills: operation<object, ReadonlyArray<Skill>>("GET", "/skill"),
  },
  experimental: {
    /** Move session */
    controlPlaneMoveSession: operation<MoveSessionInput, object>("POST", "/experimental/control-plane/move-session"),
    /** Get capabilities */
    capabilitiesGet: operation<object, ExperimentalCapabilities>("GET", "/experimental/capabilities"),
    /** Get hosted account */
    consoleGet: operation<object, ConsoleState>("GET", "/experimental/console"),
    /** List organisations */
    consoleListOrgs: operation<
      object,
      {
        readonly orgs: ReadonlyArray<{
          readonly accountID: string
          readonly accountEmail: string
          readonly accountUrl: string
          readonly orgID: string
          readonly orgName: string
          readonly active: boolean
        }>
      }
    >("GET", "/experimental/console/orgs"),
    /** Switch organisation */
    consoleSwitchOrg: operation<{ readonly accountID: string; readonly orgID: string }, boolean>(
      "POST",
      "/experimental/console/switch",
    ),
    /** List sessions */
    sessionList: operation<
      {
        /**
         * Accepts a boolean or its spelling as text, as query values travel as text. Code that
         * reads such a value locally must not test for truthiness, since the string "false" is
         * truthy.
         */
        readonly roots?: boolean | "true" | "false"
        readonly start?: number
        /**
         * A number here, while v2.sessionList uses a string cursor. Positions from one listing
         * can't be used in the other.
         */
        readonly cursor?: number
        readonly search?: string
        readonly limit?: number
        readonly archived?: boolean | "true" | "false"
      },
      ReadonlyArray<GlobalSession>
    >("GET", "/experimental/session"),
    /** Background subagents */
    sessionBackground: operation<{ readonly sessionID: string }, boolean>(
      "POST",
      "/experimental/session/{sessionID}/background",
    ),
    /** Get MCP resources */
    resourceList: operation<object, Readonly<Record<string, McpResource>>>("GET", "/experimental/resource"),
    /** Generate project copy name */
    projectCopyGenerateName: operation<
      { readonly projectID: string } & { readonly context?: string },
      { readonly name: string }
    >("POST", "/experimental/project/{projectID}/copy/generate-name"),
    /** List workspace adapters */
    workspaceAdapterList: operation<
      object,
      ReadonlyArray<{ readonly type: string; readonly name: string; readonly description: string }>
    >("GET", "/experimental/workspace/adapter"),
    /** List workspaces */
    workspaceList: operation<object, ReadonlyArray<Workspace>>("GET", "/experimental/workspace"),
    /** Create workspace */
    workspaceCreate: operation<
      { readonly id?: string; readonly type: string; readonly branch?: string | null; readonly extra?: unknown | null },
      Workspace
    >("POST", "/experimental/workspace"),
    /** Sync workspace list */
    workspaceSyncList: operation<object, object>("POST", "/experimental/workspace/sync-list"),
    /** Get workspace status */
    workspaceStatus: operation<object, ReadonlyArray<WorkspaceEventConnectionStatus>>(
      "GET",
      "/experimental/workspace/status",
    ),
    /** Remove workspace */
    workspaceRemove: operation<{ readonly id: string }, Workspace>("DELETE", "/experimental/workspace/{id}"),
    /** Warp session */
    workspaceWarp: operation<
      { readonly id: string | null; readonly sessionID: string; readonly copyChanges?: boolean },
      object
    >("POST", "/experimental/workspace/warp"),
  },
  global: {
    /** Get health */
    health: operation<object, { readonly healthy: true; readonly version: string }>("GET", "/global/health"),
    /** Get global configuration */
    configGet: operation<object, Config>("GET", "/global/config"),
    /** Update global configuration */
    configUpdate: operation<Config, Config>("PATCH", "/global/config"),
    /** Dispose instance */
    dispose: operation<object, boolean>("POST", "/global/dispose"),
    /** Upgrade tessaret */
    upgrade: operation<
      { readonly target?: string },
      { readonly success: true; readonly version: string } | { readonly success: false; readonly error: string }
    >("POST", "/global/upgrade"),
  },
  config: {
    /** Get configuration */
    get: operation<object, Config>("GET", "/config"),
    /** Update configuration */
    update: operation<Config, Config>("PATCH", "/config"),
    /** List config providers */
    providers: operation<
      object,
      { readonly providers: ReadonlyArray<Provider>; readonly default: Readonly<Record<string, string>> }
    >("GET", "/config/providers"),
  },
  tool: {
    /** List tools */
    list: operation<{ readonly provider: string; readonly model: string }, ToolList>("GET", "/experimental/tool"),
    /** List tool IDs */
    ids: operation<object, ToolIDs>("GET", "/experimental/tool/ids"),
  },
  worktree: {
    /** List worktrees */
    list: operation<object, ReadonlyArray<string>>("GET", "/experimental/worktree"),
    /** Create worktree */
    create: operation<WorktreeCreateInput, Worktree>("POST", "/experimental/worktree"),
    /** Remove worktree */
    remove: operation<WorktreeRemoveInput, boolean>("DELETE", "/experimental/worktree"),
    /** Reset worktree */
    reset: operation<WorktreeResetInput, boolean>("POST", "/experimental/worktree/reset"),
  },
  find: {
    /** Find text */
    text: operation<
      { readonly pattern: string },
      ReadonlyArray<{
        readonly path: { readonly text: string }
        readonly lines: { readonly text: string }
        readonly line_number: number
        readonly absolute_offset: number
        /**
         * A line can match several times, so the matches are a list with their own bounds. For a
         * pattern "ab" and the line "ab ab" there are two entries, both with the match text "ab",
         * told apart by start and end.
         */
        readonly submatches: ReadonlyArray<{
          readonly match: { readonly text: string }
          readonly start: number
          readonly end: number
        }>
      }>
    >("GET", "/find"),
    /** Find files */
    files: operation<
      {
        readonly query: string
        /**
         * Just the two strings are allowed here, not a boolean, unlike roots in the session lists.
         * Write dirs: "false" and not dirs: false.
         */
        readonly dirs?: "true" | "false"
        readonly type?: "file" | "directory"
        readonly limit?: number
      },
      ReadonlyArray<string>
    >("GET", "/find/file"),
    /** Find symbols */
    symbols: operation<{ readonly query: string }, ReadonlyArray<unknown>>("GET", "/find/symbol"),
  },
  file: {
    /** Get file status */
    status: operation<object, ReadonlyArray<File>>("GET", "/file/status"),
    /** List files */
    list: operation<{ readonly path: string }, ReadonlyArray<FileNode>>("GET", "/file"),
    /** Read file */
    read: operation<{ readonly path: string }, FileContent>("GET", "/file/content"),
  },
  instance: {
    /** Dispose instance */
    dispose: operation<object, boolean>("POST", "/instance/dispose"),
  },
  path: {
    /** Get paths */
    get: operation<object, Path>("GET", "/path"),
  },
  vcs: {
    /** Get VCS info */
    get: operation<object, VcsInfo>("GET", "/vcs"),
    /** Get VCS status */
    status: operation<object, ReadonlyArray<VcsFileStatus>>("GET", "/vcs/status"),
    /** Get VCS diff */
    diff: operation<{ readonly mode: "git" | "branch"; readonly context?: number }, ReadonlyArray<VcsFileDiff>>(
      "GET",
      "/vcs/diff",
    ),
    /** Get raw VCS diff */
    diffRaw: operation<object, string>("GET", "/vcs/diff/raw"),
    /** Apply VCS patch */
    apply: operation<VcsApplyInput, VcsApplyResult>("POST", "/vcs/apply"),
  },
  command: {
    /** List commands */
    list: operation<object, ReadonlyArray<Command>>("GET", "/command"),
  },
  lsp: {
    /** Get LSP status */
    status: operation<object, ReadonlyArray<LSPStatus>>("GET", "/lsp"),
  },
  formatter: {
    /** Get formatter status */
    status: operation<object, ReadonlyArray<FormatterStatus>>("GET", "/formatter"),
  },
  mcp: {
    /** Get MCP status */
    status: operation<object, Readonly<Record<string, MCPStatus>>>("GET", "/mcp"),
    /** Add MCP server */
    add: operation<
      { readonly name: string; readonly config: McpLocalConfig | McpRemoteConfig },
      Readonly<Record<string, MCPStatus>>
    >("POST", "/mcp"),
    /** Start MCP OAuth */
    authStart: operation<{ readonly name: string }, { readonly authorizationUrl: string; readonly oauthState: string }>(
      "POST",
      "/mcp/{name}/auth",
    ),
    /** Remove MCP OAuth */
    authRemove: operation<{ readonly name: string }, { readonly success: true }>("DELETE", "/mcp/{name}/auth"),
    /** Complete MCP OAuth */
    authCallback: operation<{ readonly name: string } & { readonly code: string }, MCPStatus>(
      "POST",
      "/mcp/{name}/auth/callback",
    ),
    /** Authenticate MCP OAuth */
    authAuthenticate: operation<{ readonly name: string }, MCPStatus>("POST", "/mcp/{name}/auth/authenticate"),
    connect: operation<{ readonly name: string }, boolean>("POST", "/mcp/{name}/connect"),
    disconnect: operation<{ readonly name: string }, boolean>("POST", "/mcp/{name}/disconnect"),
  },
  project: {
    /** List all projects */
    list: operation<object, ReadonlyArray<Project>>("GET", "/project"),
    /** Get current project */
    current: operation<object, Project>("GET", "/project/current"),
    /** Initialize git repository */
    initGit: operation<object, Project>("POST", "/project/git/init"),
    /** Update project */
    update: operation<{ readonly projectID: string } & ProjectUpdateInput, Project>("PATCH", "/project/{projectID}"),
    /** List project directories */
    directories: operation<{ readonly projectID: string }, ProjectDirectories>(
      "GET",
      "/project/{projectID}/directories",
    ),
  },
  provider: {
    /** List providers */
    list: operation<
      object,
      {
        /**
         * Holds providers whether connected or not; connected lists ids as strings. To offer just
         * the usable ones, filter this array by that list. config.providers returns a similar
         * object without connected, under the name providers.
         */
        readonly all: ReadonlyArray<Provider>
        readonly default: Readonly<Record<string, string>>
        readonly connected: ReadonlyArray<string>
      }
    >("GET", "/provider"),
    /** Get provider auth methods */
    auth: operation<object, Readonly<Record<string, ReadonlyArray<ProviderAuthMethod>>>>("GET", "/provider/auth"),
    /** Start OAuth authorization */
    oauthAuthorize: operation<
      { readonly providerID: string } & { readonly method: number; readonly inputs?: Readonly<Record<string, string>> },
      ProviderAuthAuthorization
    >("POST", "/provider/{providerID}/oauth/authorize"),
    /** Handle OAuth callback */
    oauthCallback: operation<
      { readonly providerID: string } & { readonly method: number; readonly code?: string },
      boolean
    >("POST", "/provider/{providerID}/oauth/callback"),
  },
  pty: {
    /** List available shells */
    shells: operation<object, ReadonlyArray<ShellItem>>("GET", "/pty/shells"),
    /** List PTY sessions */
    list: operation<object, ReadonlyArray<Pty>>("GET", "/pty"),
    /** Create PTY session */
    create: operation<
      {
        readonly command?: string
        readonly args?: ReadonlyArray<string>
        readonly cwd?: string
        readonly title?: string
        readonly env?: Readonly<Record<string, string>>
      },
      Pty
    >("POST", "/pty"),
    /** Get PTY session */
    get: operation<{ readonly ptyID: string }, Pty>("GET", "/pty/{ptyID}"),
    /** Update PTY session */
    update: operation<
      { readonly ptyID: string } & {
        readonly title?: string
        /**
         * Rows and columns go together, so a change of one dimension must send both. Title and
         * size can be changed independently, as each is optional.
         */
        readonly size?: { readonly rows: number; readonly cols: number }
      },
      Pty
    >("PUT", "/pty/{ptyID}"),
    /** Remove PTY session */
    remove: operation<{ readonly ptyID: string }, boolean>("DELETE", "/pty/{ptyID}"),
    /** Create PTY WebSocket token */
    connectToken: operation<{ readonly ptyID: string }, PtyConnectToken>("POST", "/pty/{ptyID}/connect-token"),
  },
  question: {
    /** List pending questions */
    list: operation<object, ReadonlyArray<QuestionRequest>>("GET", "/question"),
    /** Reply to question request */
    reply: operation<{ readonly requestID: string } & QuestionReply, boolean>("POST", "/question/{requestID}/reply"),
    /** Reject question request */
    reject: operation<{ readonly requestID: string }, boolean>("POST", "/question/{requestID}/reject"),
  },
  permission: {
    /** List pending permissions */
    list: operation<object, ReadonlyArray<PermissionRequest>>("GET", "/permission"),
    /** Respond to permission request */
    reply: operation<{ readonly requestID: string } & PermissionReplyBody, boolean>(
      "POST",
      "/permission/{requestID}/reply",
    ),
    /** Respond to permission */
    respond: operation<
      { readonly sessionID: string; readonly permissionID: string } & {
        /**
         * Named response here, but reply in permission.reply. The words are the same three, so
         * just the field name has to change when moving from one call to the other.
         */
        readonly response: "once" | "always" | "reject"
      },
      boolean
    >("POST", "/session/{sessionID}/permissions/{permissionID}"),
  },
  session: {
    /** List sessions */
    list: operation<
      {
        readonly scope?: "project"
        readonly path?: string
        readonly roots?: boolean | "true" | "false"
        readonly start?: number
        readonly search?: string
        readonly limit?: number
      },
      ReadonlyArray<Session>
    >("GET", "/session"),
    /** Create session */
    create: operation<
      {
        readonly parentID?: string
        readonly title?: string
        readonly agent?: string
        readonly model?: { readonly id: string; readonly providerID: string; readonly variant?: string }
        readonly metadata?: Readonly<Record<string, unknown>>
        readonly permission?: PermissionRuleset
        readonly workspaceID?: string
      },
      Session
    >("POST", "/session"),
    /** Get session status */
    status: operation<object, Readonly<Record<string, SessionStatus>>>("GET", "/session/status"),
    /** Get session */
    get: operation<{ readonly sessionID: string }, Session>("GET", "/session/{sessionID}"),
    /** Delete session */
    delete: operation<{ readonly sessionID: string }, boolean>("DELETE", "/session/{sessionID}"),
    /** Update session */
    update: operation<
      { readonly sessionID: string } & {
        readonly title?: string
        readonly metadata?: Readonly<Record<string, unknown>>
        readonly permission?: PermissionRuleset
        /**
         * Archiving is an update of the session with a time in this field, not a call of its own.
         * The other fields can be left out, so archiving doesn't need the title sent along.
         */
        readonly time?: { readonly archived?: number }
      },
      Session
    >("PATCH", "/session/{sessionID}"),
    /** Get session children */
    children: operation<{ readonly sessionID: string }, ReadonlyArray<Session>>("GET", "/session/{sessionID}/children"),
    /** Get session todos */
    todo: operation<{ readonly sessionID: string }, ReadonlyArray<Todo>>("GET", "/session/{sessionID}/todo"),
    /** Get message diff */
    diff: operation<{ readonly sessionID: string; readonly messageID?: string }, ReadonlyArray<SnapshotFileDiff>>(
      "GET",
      "/session/{sessionID}/diff",
    ),
    /** Get session messages */
    messages: operation<
      { readonly sessionID: string; readonly limit?: number; readonly before?: string },
      ReadonlyArray<{ readonly info: Message; readonly parts: ReadonlyArray<Part> }>
    >("GET", "/session/{sessionID}/message"),
    /** Send message */
    prompt: operation<
      { readonly sessionID: string } & {
        readonly messageID?: string
        readonly model?: { readonly providerID: string; readonly modelID: string }
        readonly agent?: string
        /**
         * Independent of promptAsync: this flag is part of the message, whereas the choice between
         * the two calls decides what comes back. prompt is typed to return the assistant's message
         * with parts, promptAsync just an object.
         */
        readonly noReply?: boolean
        readonly toolChoice?: "required"
        readonly tools?: Readonly<Record<string, boolean>>
        readonly format?: OutputFormat
        readonly system?: string
        readonly variant?: string
        /**
         * Parts are required, even for a single line of text, which is sent as [{ type: "text",
         * text: "Hello" }]. Four kinds are accepted; parts such as tool or reasoning can be read
         * from a message but not sent.
         */
        readonly parts: ReadonlyArray<TextPartInput | FilePartInput | AgentPartInput | SubtaskPartInput>
      },
      { readonly info: AssistantMessage; readonly parts: ReadonlyArray<Part> }
    >("POST", "/session/{sessionID}/message"),
    /** Get message */
    message: operation<
      { readonly sessionID: string; readonly messageID: string },
      { readonly info: Message; readonly parts: ReadonlyArray<Part> }
    >("GET", "/session/{sessionID}/message/{messageID}"),
    /** Delete message */
    deleteMessage: operation<{ readonly sessionID: string; readonly messageID: string }, boolean>(
      "DELETE",
      "/session/{sessionID}/message/{messageID}",
    ),
    /** Fork session */
    fork: operation<{ readonly sessionID: string } & { readonly messageID?: string }, Session>(
      "POST",
      "/session/{sessionID}/fork",
    ),
    /** Abort session */
    abort: operation<{ readonly sessionID: string }, boolean>("POST", "/session/{sessionID}/abort"),
    /** Initialize session */
    init: operation<
      { readonly sessionID: string } & {
        readonly providerID: string
        readonly modelID: string
        readonly messageID: string
      },
      boolean
    >("POST", "/session/{sessionID}/init"),
    /** Share session */
    share: operation<{ readonly sessionID: string }, Session>("POST", "/session/{sessionID}/share"),
    /** Unshare session */
    unshare: operation<{ readonly sessionID: string }, Session>("DELETE", "/session/{sessionID}/share"),
    /** Summarize session */
    summarize: operation<
      { readonly sessionID: string } & {
        readonly providerID: string
        readonly modelID: string
        readonly auto?: boolean
      },
      boolean
    >("POST", "/session/{sessionID}/summarize"),
    /** Send async message */
    promptAsync: operation<
      { readonly sessionID: string } & {
        readonly messageID?: string
        readonly model?: { readonly providerID: string; readonly modelID: string }
        readonly agent?: string
        readonly noReply?: boolean
        readonly toolChoice?: "required"
        readonly tools?: Readonly<Record<string, boolean>>
        readonly format?: OutputFormat
        readonly system?: string
        readonly variant?: string
        readonly parts: ReadonlyArray<TextPartInput | FilePartInput | AgentPartInput | SubtaskPartInput>
      },
      object
    >("POST", "/session/{sessionID}/prompt_async"),
    /** Send command */
    command: operation<
      { readonly sessionID: string } & {
        readonly messageID?: string
        readonly agent?: string
        /**
         * A single string here, where prompt and shell take an object with providerID and modelID.
         * A model chosen in the interface must be converted for this call.
         */
        readonly model?: string
        readonly arguments: string
        readonly command: string
        readonly variant?: string
        readonly parts?: ReadonlyArray<FilePartInput>
      },
      { readonly info: AssistantMessage; readonly parts: ReadonlyArray<Part> }
    >("POST", "/session/{sessionID}/command"),
    /** Run shell command */
    shell: operation<
      { readonly sessionID: string } & {
        readonly messageID?: string
        /**
         * Required for a shell command, though optional in prompt and command. The call returns a
         * message with parts, which is typed as Message, so narrow on role before reading fields
         * of an assistant message.
         */
        readonly agent: string
        readonly model?: { readonly providerID: string; readonly modelID: string }
        readonly command: string
      },
      { readonly info: Message; readonly parts: ReadonlyArray<Part> }
    >("POST", "/session/{sessionID}/shell"),
    /** Revert message */
    revert: operation<
      { readonly sessionID: string } & {
        readonly messageID: string
        /**
         * Without it the revert is anchored at the message as a whole. The Session that comes back
         * has the same pair of ids under revert, and session.unrevert needs just the session id.
         */
        readonly partID?: string
        readonly files?: boolean
      },
      Session
    >("POST", "/session/{sessionID}/revert"),
    /** Restore messages */
    unrevert: operation<{ readonly sessionID: string }, Session>("POST", "/session/{sessionID}/unrevert"),
  },
  part: {
    /** Delete part */
    delete: operation<{ readonly sessionID: string; readonly messageID: string; readonly partID: string }, boolean>(
      "DELETE",
      "/session/{sessionID}/message/{messageID}/part/{partID}",
    ),
    /** Update part */
    update: operation<{ readonly sessionID: string; readonly messageID: string; readonly partID: string } & Part, Part>(
      "PATCH",
      "/session/{sessionID}/message/{messageID}/part/{partID}",
      [],
      ["sessionID", "messageID"],
    ),
  },
  sync: {
    /** Start workspace sync */
    start: operation<object, boolean>("POST", "/sync/start"),
    /** Replay sync events */
    replay: operation<
      {
        readonly directory: string
        /**
         * Events are given with seq and aggregateID so that their place in the series is kept.
         * Send them unchanged and in order; new numbers would make them look like different
         * events.
         */
        readonly events: ReadonlyArray<{
          readonly id: string
          readonly seq: number
          readonly type: string
          readonly data: Readonly<Record<string, unknown>>
          readonly aggregateID: string
        }>
      },
      { readonly sessionID: string }
    >("POST", "/sync/replay"),
    /** Steal session into workspace */
    steal: operation<{ readonly sessionID: string }, { readonly sessionID: string }>("POST", "/sync/steal"),
    /** List sync events */
    historyList: operation<
      Readonly<Record<string, number>>,
      ReadonlyArray<{
        readonly id: string
        readonly seq: number
        readonly type: string
        readonly data: Readonly<Record<string, unknown>>
        /**
         * Written with an underscore here, while sync.replay expects aggregateID. Events fetched
         * from the history have to be renamed field by field before they are replayed, as
         * spreading them would leave aggregateID undefined.
         */
        readonly aggregate_id: string
      }>
    >("POST", "/sync/history"),
  },
  tui: {
    /** Append TUI prompt */
    appendPrompt: operation<{ readonly text: string }, boolean>("POST", "/tui/append-prompt"),
    /** Open help dialog */
    openHelp: operation<object, boolean>("POST", "/tui/open-help"),
    /** Open sessions dialog */
    openSessions: operation<object, boolean>("POST", "/tui/open-sessions"),
    /** Open themes dialog */
    openThemes: operation<object, boolean>("POST", "/tui/open-themes"),
    /** Open models dialog */
    openModels: operation<object, boolean>("POST", "/tui/open-models"),
    /** Submit TUI prompt */
    submitPrompt: operation<object, boolean>("POST", "/tui/submit-prompt"),
    /** Clear TUI prompt */
    clearPrompt: operation<object, boolean>("POST", "/tui/clear-prompt"),
    /** Execute TUI command */
    executeCommand: operation<{ readonly command: string }, boolean>("POST", "/tui/execute-command"),
    /** Show TUI toast */
    showToast: operation<
      {
        readonly title?: string
        readonly message: string
        readonly variant: "info" | "success" | "warning" | "error"
        readonly duration?: number
      },
      boolean
    >("POST", "/tui/show-toast"),
    /** Publish TUI event */
    publish: operation<
      EventTuiPromptAppend | EventTuiCommandExecute | EventTuiToastShow | EventTuiSessionSelect,
      boolean
    >("POST", "/tui/publish"),
    /** Select session */
    selectSession: operation<{ readonly sessionID: string }, boolean>("POST", "/tui/select-session"),
    /** Get next TUI request */
    controlNext: operation<object, TuiRequest>("GET", "/tui/control/next"),
    /** Submit TUI response */
    controlResponse: operation<unknown, boolean>("POST", "/tui/control/response"),
  },
  v2: {
    /** Check server health */
    healthGet: operation<object, { readonly healthy: true }>("GET", "/api/health"),
    /** Get location */
    locationGet: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      LocationInfo
    >("GET", "/api/location"),
    /** List agents */
    agentList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<AgentV2Info> }
    >("GET", "/api/agent"),
    /** Get session */
    sessionGet: operation<{ readonly sessionID: string }, { readonly data: SessionV2Info }>(
      "GET",
      "/api/session/{sessionID}",
    ),
    /** Switch session agent */
    sessionSwitchAgent: operation<{ readonly sessionID: string } & { readonly agent: string }, object>(
      "POST",
      "/api/session/{sessionID}/agent",
    ),
    /** Switch session model */
    sessionSwitchModel: operation<{ readonly sessionID: string } & { readonly model: ModelRef }, object>(
      "POST",
      "/api/session/{sessionID}/model",
    ),
    /** Send message */
    sessionPrompt: operation<
      { readonly sessionID: string } & {
        readonly id?: string
        /**
         * Takes the sending form without mime types. The result has the admitted Prompt under
         * data, with the id and the delivery in effect, so use that and not the input for anything
         * shown afterwards.
         */
        readonly prompt: PromptInput
        readonly delivery?: SessionDelivery
        readonly resume?: boolean
      },
      { readonly data: SessionInputAdmitted }
    >("POST", "/api/session/{sessionID}/prompt"),
    /** Compact session */
    sessionCompact: operation<{ readonly sessionID: string }, object>("POST", "/api/session/{sessionID}/compact"),
    /** Wait for session */
    sessionWait: operation<{ readonly sessionID: string }, object>("POST", "/api/session/{sessionID}/wait"),
    /** Stage session revert */
    sessionRevertStage: operation<
      { readonly sessionID: string } & { readonly messageID: string; readonly files?: boolean },
      { readonly data: SessionRevertState }
    >("POST", "/api/session/{sessionID}/revert/stage"),
    /** Clear staged revert */
    sessionRevertClear: operation<{ readonly sessionID: string }, object>(
      "POST",
      "/api/session/{sessionID}/revert/clear",
    ),
    /** Commit staged revert */
    sessionRevertCommit: operation<{ readonly sessionID: string }, object>(
      "POST",
      "/api/session/{sessionID}/revert/commit",
    ),
    /** Get session context */
    sessionContext: operation<{ readonly sessionID: string }, { readonly data: ReadonlyArray<SessionMessage> }>(
      "GET",
      "/api/session/{sessionID}/context",
    ),
    /** Get session history */
    sessionHistory: operation<
      { readonly sessionID: string; readonly limit?: number; readonly after?: number },
      SessionHistory
    >("GET", "/api/session/{sessionID}/history"),
    /** Interrupt session execution */
    sessionInterrupt: operation<{ readonly sessionID: string }, object>("POST", "/api/session/{sessionID}/interrupt"),
    /** Get session message */
    sessionMessage: operation<
      { readonly sessionID: string; readonly messageID: string },
      { readonly data: SessionMessage }
    >("GET", "/api/session/{sessionID}/message/{messageID}"),
    /** List sessions */
    sessionList: operation<
      {
        readonly project?: string
        readonly subpath?: string
        readonly search?: string
        readonly order?: "asc" | "desc"
        readonly limit?: number
        /**
         * A string from the cursor object of SessionsResponse. Keep the filters and order the same
         * from page to page, since a cursor is a position in one particular listing.
         */
        readonly cursor?: string
      },
      SessionsResponse
    >("GET", "/api/session"),
    /** Create session */
    sessionCreate: operation<
      { readonly id?: string; readonly agent?: string; readonly model?: ModelRef; readonly location?: LocationRef },
      { readonly data: SessionV2Info }
    >("POST", "/api/session"),
    /** List active sessions */
    sessionActive: operation<object, { readonly data: Readonly<Record<string, unknown>> }>(
      "GET",
      "/api/session/active",
    ),
    /** Get session messages */
    sessionMessages: operation<
      {
        readonly sessionID: string
        /**
         * Page size for this listing. The cursors in the result are both optional, so a loop over
         * pages ends when next is missing and not when a page is shorter than this number.
         */
        readonly limit?: number
        readonly order?: "asc" | "desc"
        readonly cursor?: string
      },
      SessionMessagesResponse
    >("GET", "/api/session/{sessionID}/message"),
    /** List models */
    modelList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<ModelV2Info> }
    >("GET", "/api/model"),
    /** List providers */
    providerList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<ProviderV2Info> }
    >("GET", "/api/provider"),
    /** Get provider */
    providerGet: operation<
      { readonly providerID: string; readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ProviderV2Info }
    >("GET", "/api/provider/{providerID}"),
    /** List integrations */
    integrationList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<IntegrationInfo> }
    >("GET", "/api/integration"),
    /** Get integration */
    integrationGet: operation<
      {
        readonly integrationID: string
        readonly location?: { readonly directory?: string; readonly workspace?: string }
      },
      {
        readonly location: LocationInfo
        /**
         * Optional, so an integration that isn't known can be answered without data, and location
         * is still there. Test for undefined before reading methods. The fields are those of
         * IntegrationInfo.
         */
        readonly data?: {
          readonly id: string
          readonly name: string
          readonly methods: ReadonlyArray<IntegrationMethod>
          readonly connections: ReadonlyArray<ConnectionInfo>
        }
      }
    >("GET", "/api/integration/{integrationID}"),
    /** Connect with key */
    integrationConnectKey: operation<
      {
        readonly integrationID: string
        readonly location?: { readonly directory?: string; readonly workspace?: string }
      } & { readonly key: string; readonly label?: string },
      object
    >("POST", "/api/integration/{integrationID}/connect/key", ["location"]),
    /** Begin OAuth connection */
    integrationConnectOauth: operation<
      {
        readonly integrationID: string
        /**
         * Given beside the id and not among the values that describe the connection. The call
         * lists "location" by name as its last argument, so the spelling of this key and that list
         * must stay the same.
         */
        readonly location?: { readonly directory?: string; readonly workspace?: string }
      } & { readonly methodID: string; readonly inputs: IntegrationInputs; readonly label?: string },
      { readonly location: LocationInfo; readonly data: IntegrationAttempt }
    >("POST", "/api/integration/{integrationID}/connect/oauth", ["location"]),
    /** Get OAuth attempt status */
    integrationAttemptStatus: operation<
      { readonly attemptID: string; readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: IntegrationAttemptStatus }
    >("GET", "/api/integration/attempt/{attemptID}"),
    /** Cancel OAuth connection */
    integrationAttemptCancel: operation<
      { readonly attemptID: string; readonly location?: { readonly directory?: string; readonly workspace?: string } },
      object
    >("DELETE", "/api/integration/attempt/{attemptID}"),
    /** Complete OAuth connection */
    integrationAttemptComplete: operation<
      {
        /**
         * Comes from the IntegrationAttempt that integrationConnectOauth returned. code is
         * optional in this call, which fits attempts of mode "auto" as well as those of mode
         * "code".
         */
        readonly attemptID: string
        readonly location?: { readonly directory?: string; readonly workspace?: string }
      } & { readonly code?: string },
      object
    >("POST", "/api/integration/attempt/{attemptID}/complete", ["location"]),
    /** Update credential */
    credentialUpdate: operation<
      {
        readonly credentialID: string
        readonly location?: { readonly directory?: string; readonly workspace?: string }
      } & { readonly label: string },
      object
    >("PATCH", "/api/credential/{credentialID}", ["location"]),
    /** Remove credential */
    credentialRemove: operation<
      {
        readonly credentialID: string
        readonly location?: { readonly directory?: string; readonly workspace?: string }
      },
      object
    >("DELETE", "/api/credential/{credentialID}"),
    /** List pending permission requests */
    permissionRequestList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<PermissionV2Request> }
    >("GET", "/api/permission/request"),
    /** List saved permissions */
    permissionSavedList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string }; readonly projectID?: string },
      { readonly data: ReadonlyArray<PermissionSavedInfo> }
    >("GET", "/api/permission/saved"),
    /** Remove saved permission */
    permissionSavedRemove: operation<{ readonly id: string }, object>("DELETE", "/api/permission/saved/{id}"),
    /** Create permission request */
    sessionPermissionCreate: operation<
      { readonly sessionID: string } & {
        readonly id?: string
        readonly action: string
        /**
         * What permission is asked for, as a list, so that one request can cover several
         * resources. save is a separate list for what a lasting answer would keep, and need not be
         * equal to this one.
         */
        readonly resources: ReadonlyArray<string>
        readonly save?: ReadonlyArray<string>
        readonly metadata?: Readonly<Record<string, unknown>>
        readonly source?: PermissionV2Source
        readonly agent?: string
      },
      { readonly data: PermissionV2AskResult }
    >("POST", "/api/session/{sessionID}/permission"),
    /** List session permission requests */
    sessionPermissionList: operation<
      { readonly sessionID: string },
      { readonly data: ReadonlyArray<PermissionV2Request> }
    >("GET", "/api/session/{sessionID}/permission"),
    /** Get permission request */
    sessionPermissionGet: operation<
      { readonly sessionID: string; readonly requestID: string },
      { readonly data: PermissionV2Request }
    >("GET", "/api/session/{sessionID}/permission/{requestID}"),
    /** Reply to pending permission request */
    sessionPermissionReply: operation<
      { readonly sessionID: string; readonly requestID: string } & {
        /**
         * "once", "always" or "reject". Both the session and the request id are needed in the
         * path, so a reply can't be sent from the request id alone as with permission.reply.
         */
        readonly reply: PermissionV2Reply
        readonly message?: string
      },
      object
    >("POST", "/api/session/{sessionID}/permission/{requestID}/reply"),
    /** List directory */
    fsList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string }; readonly path?: string },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<FileSystemEntry> }
    >("GET", "/api/fs/list"),
    /** Find files */
    fsFind: operation<
      {
        readonly location?: { readonly directory?: string; readonly workspace?: string }
        /**
         * Required for a search, whereas fsList takes just an optional path. The result is in data
         * with its location, not a bare array of strings as find.files returns.
         */
        readonly query: string
        readonly type?: "file" | "directory"
        readonly limit?: number
      },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<FileSystemEntry> }
    >("GET", "/api/fs/find"),
    /** List commands */
    commandList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<CommandV2Info> }
    >("GET", "/api/command"),
    /** List skills */
    skillList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<SkillV2Info> }
    >("GET", "/api/skill"),
    /** List PTY sessions */
    ptyList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<Pty> }
    >("GET", "/api/pty"),
    /** Create PTY session */
    ptyCreate: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } } & {
        /**
         * Without a command the choice of program is left to the server; pty.shells lists shells
         * together with a flag for whether they are acceptable. The Pty in the result tells which
         * command is in use.
         */
        readonly command?: string
        readonly args?: ReadonlyArray<string>
        readonly cwd?: string
        readonly title?: string
        readonly env?: Readonly<Record<string, string>>
      },
      { readonly location: LocationInfo; readonly data: Pty }
    >("POST", "/api/pty", ["location"]),
    /** Get PTY session */
    ptyGet: operation<
      { readonly ptyID: string; readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: Pty }
    >("GET", "/api/pty/{ptyID}"),
    /** Update PTY session */
    ptyUpdate: operation<
      { readonly ptyID: string; readonly location?: { readonly directory?: string; readonly workspace?: string } } & {
        readonly title?: string
        /**
         * Both numbers are needed, as in pty.update. The changed session comes back under data
         * here, and not as the bare Pty of the older call.
         */
        readonly size?: { readonly rows: number; readonly cols: number }
      },
      { readonly location: LocationInfo; readonly data: Pty }
    >("PUT", "/api/pty/{ptyID}", ["location"]),
    /** Remove PTY session */
    ptyRemove: operation<
      { readonly ptyID: string; readonly location?: { readonly directory?: string; readonly workspace?: string } },
      object
    >("DELETE", "/api/pty/{ptyID}"),
    /** Create PTY WebSocket token */
    ptyConnectToken: operation<
      { readonly ptyID: string; readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: PtyConnectToken }
    >("POST", "/api/pty/{ptyID}/connect-token", ["location"]),
    /** List session question requests */
    sessionQuestionList: operation<{ readonly sessionID: string }, { readonly data: ReadonlyArray<QuestionV2Request> }>(
      "GET",
      "/api/session/{sessionID}/question",
    ),
    /** Reply to pending question request */
    sessionQuestionReply: operation<
      { readonly sessionID: string; readonly requestID: string } & QuestionV2Reply,
      object
    >("POST", "/api/session/{sessionID}/question/{requestID}/reply"),
    /** Reject pending question request */
    sessionQuestionReject: operation<{ readonly sessionID: string; readonly requestID: string }, object>(
      "POST",
      "/api/session/{sessionID}/question/{requestID}/reject",
    ),
    /** List pending question requests */
    questionRequestList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<QuestionV2Request> }
    >("GET", "/api/question/request"),
    /** List references */
    referenceList: operation<
      { readonly location?: { readonly directory?: string; readonly workspace?: string } },
      { readonly location: LocationInfo; readonly data: ReadonlyArray<ReferenceInfo> }
    >("GET", "/api/reference"),
    projectCopyCreate: operation<
      {
        /**
         * Goes into the path, while directory and strategy are required beside it. The result has
         * a directory of its own, so continue with that one and don't assume it equals the
         * directory that was sent.
         */
        readonly projectID: string
        readonly location?: { readonly directory?: string; readonly workspace?: string }
      } & { readonly directory: string; readonly strategy: string; readonly name?: string },
      { readonly directory: string }
    >("POST", "/experimental/project/{projectID}/copy", ["location"]),
    projectCopyRemove: operation<
      {
        readonly projectID: string
        readonly location?: { readonly directory?: string; readonly workspace?: string }
      } & { readonly directory: string; readonly force?: boolean },
      object
    >("DELETE", "/experimental/project/{projectID}/copy"),
    projectCopyRefresh: operation<
      { readonly projectID: string; readonly location?: { readonly directory?: string; readonly workspace?: string } },
      object
    >("POST", "/experimental/project/{projectID}/copy/refresh", ["location"]),
    /** Read file */
    fsRead: operation<
      { readonly path: string; readonly location?: { readonly directory?: string; readonly workspace?: string } },
      string
    >("GET", "/api/fs/read/{path}"),
  },
} as const

/** Endpoints that tell of events for as long as somebody listens. */
export const streams = {
  global: {
    event: "/global/event",
  },
  event: {
    subscribe: "/event",
  },
  v2: {
    eventSubscribe: "/api/event",
  },
} as const
