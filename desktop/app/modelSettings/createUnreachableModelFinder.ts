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
const patience = 10_000

/** Whoever asks has a page to answer, and hears the rest the next time. */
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
  let address: string | undefined
  let isThere = true
  let lastAnswer = -Infinity
  let asking: Promise<void> | undefined

  const ask = async (asked: string) => {
    const answers = await hasAnswer(asked, request)
    // Its user may have mended it meanwhile.
    if (asked !== address) return
    isThere = answers
    lastAnswer = performance.now()
    asking = undefined
  }

  return async () => {
    const present = await baseUrl()
    if (present !== address) {
      address = present
      isThere = true
      lastAnswer = -Infinity
      asking = undefined
    }
    if (address === undefined) return undefined
    if (lastAnswer + lifetime < performance.now()) asking ??= ask(address)
    await Promise.race([asking, pause(delay)])
    return isThere ? undefined : address
  }
}

const hasAnswer = async (address: string, request: typeof fetch): Promise<boolean> => {
  try {
    const response = await request(modelsUrl(address), { method: "HEAD", signal: AbortSignal.timeout(patience) })
    await response.body?.cancel()
    return true
  } catch {
    return false
  }
}
