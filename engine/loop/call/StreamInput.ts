import type { ModelMessage, ToolSet } from "ai"
import type * as Agent from "../../agent/Agent.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import type { Ruleset } from "../../permission/PermissionRule.ts"
import type { Model } from "../../provider/ProviderV1.ts"
import type { User } from "../../session/record/Message.ts"

/** What a model is asked. */
export interface StreamInput {
  /** The message that is being answered. */
  readonly user: User
  readonly sessionID: SessionID
  readonly parentSessionID?: SessionID | undefined
  readonly model: Model
  readonly agent: Agent.Info
  /** Further rules beside the agent's. */
  readonly permission?: Ruleset | undefined
  /** Follows the agent's own prompt. */
  readonly system: ReadonlyArray<string>
  readonly messages: ReadonlyArray<ModelMessage>
  readonly tools: ToolSet
  /** Without it, the model is free to call a tool or not. */
  readonly toolChoice?: "required" | undefined
  /** A small task, which needs little thought. */
  readonly small?: boolean
  /** How often the client tries again by itself. */
  readonly retries?: number
}
