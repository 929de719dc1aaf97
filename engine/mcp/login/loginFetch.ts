import type { FetchLike } from "@modelcontextprotocol/client"
import { DEFAULT_TIMEOUT } from "../McpCatalog.ts"

/** Asks a login server. It may keep silent, while others wait for the same login. */
export const loginFetch =
  (fetch: FetchLike, timeout: number = DEFAULT_TIMEOUT): FetchLike =>
  (target, init) => {
    const limit = AbortSignal.timeout(timeout)
    return fetch(target, { ...init, signal: init?.signal ? AbortSignal.any([init.signal, limit]) : limit })
  }
