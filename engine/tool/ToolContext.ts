/** What a tool knows of the call that it serves, and what it can do there beside its work. */
import type { Effect } from "effect"
import type { MessageID } from "../foundation/identifier/MessageID.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import type { AskInput } from "../permission/PermissionRequest.ts"
import type { Model } from "../provider/ProviderV1.ts"
import type { WithParts } from "../session/record/Message.ts"
import type { PromptOperations } from "./PromptOperations.ts"

/** `always` holds the patterns that the answer "always" allows from then on. */
export type PermissionRequest = Pick<AskInput, "permission" | "patterns" | "always" | "metadata">

export interface Progress {
  readonly title?: string
  readonly metadata?: Readonly<Record<string, unknown>>
}

export interface Extra {
  /** The model of the turn. */
  readonly model?: Model
  /** The user chose the agent by name. */
  readonly bypassAgentCheck?: boolean
  /** The user attached the file, wherever it lies. */
  readonly bypassCwdCheck?: boolean
  readonly promptOps?: PromptOperations
  readonly [key: string]: unknown
}

export interface ToolContext {
  readonly sessionID: SessionID
  /** The answer that holds the call. */
  readonly messageID: MessageID
  /** The model's name for the call. Absent when the tool runs for the user. */
  readonly callID?: string | undefined
  /** Fires when the model's call is aborted. */
  readonly abort: AbortSignal
  /** The name of the agent that runs the turn. */
  readonly agent: string
  /** The conversation that the model saw. */
  readonly messages: ReadonlyArray<WithParts>
  readonly extra?: Extra | undefined
  /** Shows how far a running call has come. */
  readonly metadata: (progress: Progress) => Effect.Effect<void>
  /** Returns when it is allowed; otherwise the call ends there. */
  readonly ask: (request: PermissionRequest) => Effect.Effect<void>
}

/** The call, for requests to the user; nothing when no model made it. */
export const callOf = ({ messageID, callID }: Pick<ToolContext, "messageID" | "callID">) =>
  callID === undefined ? {} : { tool: { messageID, callID } }
