import { Effect } from "effect"
import { waitFor } from "../../config/Patience.ts"
import { orElseLog } from "../orElseLog.ts"

interface Subject {
  readonly provider: string
  readonly directory: string
}

/** Runs code that belongs to one provider. A failure costs nobody else anything and gives nothing. */
export const attempt = <A>(what: string, { provider, directory }: Subject, work: () => Promise<A>) =>
  Effect.tryPromise(work).pipe(
    waitFor(`${what} of ${provider}`, `${what} of ${provider} in ${directory}`),
    orElseLog(`${what} of a provider failed`, { provider }, undefined),
  )
