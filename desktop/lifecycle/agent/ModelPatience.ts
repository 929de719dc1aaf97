import { setTimeout as pause } from "node:timers/promises"
import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import type { TurnLimits } from "../tools/agentTurns.ts"
import { VanteloWorkflowExecutionError } from "../workflow/VanteloWorkflowExecutionError.ts"
import { modelFailureCode } from "./agentFailures.ts"

/** What the engine does with a session. */
export interface SessionActivity {
  /** Also while it waits for its model. */
  readonly isWorking: boolean
  /** Why the model doesn't answer, if it doesn't and is about to be asked again. */
  readonly modelFailure?: string
}

/** Between two looks at a session, in milliseconds. */
export const LOOK_INTERVAL = 10_000

/** Tells when a turn has waited long enough for its model. It counts looks, so that the machine may sleep meanwhile. */
export class ModelPatience {
  readonly #limits: TurnLimits
  /** Since one found the model failing, unless it has brought something after that. */
  #looksSinceFailure = 0
  #looksSinceEvent = 0

  constructor(limits: TurnLimits) {
    this.#limits = limits
  }

  heard({ type }: AgentSessionEvent): void {
    this.#looksSinceEvent = 0
    if (type === "turn.completed" || type === "tool.started") this.#looksSinceFailure = 0
  }

  /** To be asked after each look, with the failure that it has found. */
  isOver(modelFailure: string | undefined): boolean {
    if (modelFailure !== undefined || this.#looksSinceFailure > 0) this.#looksSinceFailure++
    const isSilent = looksIn(this.#limits.silence) <= ++this.#looksSinceEvent
    // While it answers it may still bring something.
    return isSilent || (modelFailure !== undefined && looksIn(this.#limits.failingModel) <= this.#looksSinceFailure)
  }
}

const looksIn = (milliseconds: number) => milliseconds / LOOK_INTERVAL

/** Never resolves. Fails when the patience is over, or the signal says that nobody waits any more. */
export const untilImpatient = async (
  patience: ModelPatience,
  look: () => Promise<SessionActivity>,
  signal: AbortSignal,
  interval = LOOK_INTERVAL,
): Promise<never> => {
  for (;;) {
    await pause(interval, undefined, { ref: false, signal })
    // An engine that doesn't answer brings nothing either.
    const activity = await look().catch(() => undefined)
    if (!patience.isOver(activity?.modelFailure)) continue
    throw new VanteloWorkflowExecutionError(modelFailureCode(activity?.modelFailure), "The model did not answer")
  }
}
