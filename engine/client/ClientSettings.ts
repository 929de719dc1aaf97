export type Fetch = (request: Request) => Promise<Response>

export interface ClientSettings {
  readonly baseUrl?: string | undefined
  /** The directory whose instance serves the requests. */
  readonly directory?: string | undefined
  readonly headers?: Readonly<Record<string, string>> | undefined
  /** For every call that doesn't say otherwise: has failures thrown, in place of answering them. */
  readonly throwOnError?: boolean | undefined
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
