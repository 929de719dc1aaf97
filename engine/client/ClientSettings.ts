import type { Serializers } from "./Operation.ts"

export type Fetch = (request: Request) => Promise<Response>

/** What a call answers: the data beside the response or the failure, or only the data, if there is any. */
export type ResponseStyle = "fields" | "data"

/** How to call, once for all calls or for a single one. */
export interface CallManner<Style extends ResponseStyle = ResponseStyle> extends Serializers {
  /** Has failures thrown, in place of answering them. */
  readonly throwOnError?: boolean | undefined
  readonly responseStyle?: Style | undefined
}

export interface ClientSettings<Style extends ResponseStyle = ResponseStyle> extends CallManner<Style> {
  readonly baseUrl?: string | undefined
  /** The directory whose instance serves the requests. */
  readonly directory?: string | undefined
  readonly headers?: Readonly<Record<string, string>> | undefined
  /** Sends the requests, except those that follow events. */
  readonly fetch?: Fetch | undefined
}

const DIRECTORY_HEADER = "x-tessaret-directory"

/** Where an engine listens that was told nothing else. */
export const defaultBaseUrl = "http://localhost:4096"

export const headersOf = ({ directory, headers }: ClientSettings): Headers => {
  const all = new Headers(headers)
  if (directory !== undefined) all.set(DIRECTORY_HEADER, encodeURIComponent(directory))
  return all
}
