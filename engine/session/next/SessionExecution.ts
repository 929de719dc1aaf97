/** Whoever runs the agents of sessions. The application binds it, for agents work further down. */
import { Context, type Effect } from "effect"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import { unbound } from "../../foundation/service/LayerNode.ts"
import { tags } from "../../foundation/service/Node.ts"

export interface Interface {
  /** The sessions that this process works on now. */
  readonly active: Effect.Effect<ReadonlySet<SessionID>>
  /** Ends the work on a session and waits until it has ended. */
  readonly interrupt: (id: SessionID) => Effect.Effect<void>
  /** Has the agent take a step even when no prompt waits, or joins its work, and waits for the end. */
  readonly resume: (id: SessionID) => Effect.Effect<void, unknown>
  /** Has the agent take up the prompts that wait. Returns at once. */
  readonly wake: (id: SessionID) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/SessionExecution") {}

export const node = unbound(Service, tags.values.global)
