/** How a tool lets another agent work in a session of its own. The loop that runs the tool hands them in. */
import type { Effect } from "effect"
import type { MessageID } from "../foundation/identifier/MessageID.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import type { FilePartInput } from "../session/record/FilePart.ts"
import type { User, WithParts } from "../session/record/Message.ts"
import type { AgentPartInput, SubtaskPartInput, TextPartInput } from "../session/record/Part.ts"

export type PromptPart = TextPartInput | FilePartInput | AgentPartInput | SubtaskPartInput

export interface PromptInput {
  readonly sessionID: SessionID
  readonly messageID?: MessageID
  readonly model?: Pick<User["model"], "providerID" | "modelID">
  readonly variant?: string | undefined
  readonly agent?: string
  readonly tools?: Readonly<Record<string, boolean>>
  readonly parts: ReadonlyArray<PromptPart>
}

export interface PromptOperations {
  /** Gives the latest answer when the session's run has ended. */
  readonly prompt: (input: PromptInput) => Effect.Effect<WithParts>
  readonly cancel: (sessionID: SessionID) => Effect.Effect<void>
  /** The text as parts, with the files and agents that it names by `@`. */
  readonly resolvePromptParts: (template: string) => Effect.Effect<ReadonlyArray<PromptPart>>
}
