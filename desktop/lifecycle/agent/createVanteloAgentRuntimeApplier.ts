import { setTimeout as pause } from "node:timers/promises"

export interface AgentRuntimeApplierOptions {
  /** Whether the agent is at work. */
  readonly isBusy: () => boolean
  /** Starts the engine anew, with the settings of that moment. */
  readonly reload: () => Promise<void>
  readonly onReloaded?: () => void
  readonly onDeferred?: () => void
  readonly onError?: (error: unknown) => void
  readonly delay?: (ms: number) => Promise<unknown>
  readonly pollIntervalMs?: number
  readonly maxWaitMs?: number
}

/** Brings changed model settings to the engine, without cutting off an agent at work. */
export const createVanteloAgentRuntimeApplier = (options: AgentRuntimeApplierOptions) => {
  const { isBusy, reload, delay = (ms) => pause(ms, undefined, { ref: false }) } = options
  const { pollIntervalMs = 500, maxWaitMs = 15 * 60_000 } = options
  let pending: Promise<boolean> | undefined
  let hasChanged = false

  const calm = async () => {
    for (const deadline = Date.now() + maxWaitMs; isBusy(); await delay(pollIntervalMs)) {
      if (Date.now() >= deadline) return false
    }
    return true
  }
  const apply = async () => {
    try {
      // The engine reads its settings while it starts, and may miss a change that comes then.
      while (hasChanged) {
        if (!(await calm())) {
          options.onDeferred?.()
          return false
        }
        hasChanged = false
        await reload()
        options.onReloaded?.()
      }
      return true
    } catch (error) {
      options.onError?.(error)
      return false
    } finally {
      pending = undefined
    }
  }

  return {
    /** Answers whether the engine has the settings now. Changes made while one application is pending are part of it. */
    schedule: (): Promise<boolean> => {
      hasChanged = true
      return (pending ??= apply())
    },
  }
}
