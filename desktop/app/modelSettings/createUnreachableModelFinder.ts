import { setTimeout as pause } from "node:timers/promises"
import { modelsUrl } from "./requestModels.ts"

export interface ReachOptions {
  /** Of the chosen model, if there is one. */
  readonly baseUrl: () => Promise<string | undefined>
  readonly fetch?: typeof fetch | undefined
  /** How long an answer counts, in milliseconds. */
  readonly lifetime?: number | undefined
}

/** Who takes longer to say anything isn't there, in milliseconds. */
const patience = 5_000

/** Whoever asks has a page to answer. The next time, the result is known. */
const delay = 500

/**
 * Makes what tells the address of the chosen model while nobody answers there, so that its user can mend it. Any answer
 * will do, and no key is sent.
 */
export const createUnreachableModelFinder = ({
  baseUrl,
  fetch: request = fetch,
  lifetime = 10_000,
}: ReachOptions): (() => Promise<string | undefined>) => {
  let last: { readonly address: string; readonly until: number; readonly answers: Promise<boolean> } | undefined

  const answers = async (address: string) => {
    try {
      const response = await request(modelsUrl(address), { method: "HEAD", signal: AbortSignal.timeout(patience) })
      await response.body?.cancel()
      return true
    } catch {
      return false
    }
  }

  return async () => {
    const address = await baseUrl()
    if (address === undefined) return undefined
    if (last?.address !== address || last.until < performance.now()) {
      last = { address, until: performance.now() + lifetime, answers: answers(address) }
    }
    return (await Promise.race([last.answers, pause(delay, true)])) ? undefined : address
  }
}
