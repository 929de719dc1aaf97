import type { Dispatcher } from "undici"
import type { Fetch } from "./ClientSettings.ts"

const patience = { headersTimeout: 0, bodyTimeout: 0 }

/** Where the platform keeps the connections of `fetch`, from the first request that anybody makes. */
const connections = Symbol.for("undici.globalDispatcher.1")

/** A prompt is answered when the turn is over. The platform would give up after five minutes. */
export const patientFetch: Fetch = (request) => {
  const platform = (globalThis as { [connections]?: Dispatcher })[connections]
  const dispatch: Dispatcher["dispatch"] = (options, handler) =>
    platform!.dispatch({ ...options, ...patience }, handler)
  const options: object = platform ? { dispatcher: { dispatch } } : {}
  return fetch(request, options)
}
