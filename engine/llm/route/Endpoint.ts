/** Where a route's requests go. */
import type { LLMRequest } from "../LLMRequest.ts"

export interface EndpointInput {
  readonly request: LLMRequest
  readonly body: unknown
}

export interface Endpoint {
  /** Absent until somebody has settled on a provider's address. */
  readonly baseURL?: string | undefined
  readonly path: string | ((input: EndpointInput) => string)
  readonly query?: Readonly<Record<string, string>> | undefined
}

export const path = (given: Endpoint["path"], options: { readonly baseURL?: string | undefined } = {}): Endpoint => ({
  ...(options.baseURL !== undefined && { baseURL: options.baseURL }),
  path: given,
})

export const merge = (endpoint: Endpoint, patch: Partial<Endpoint>): Endpoint => ({
  baseURL: patch.baseURL ?? endpoint.baseURL,
  path: patch.path ?? endpoint.path,
  query: patch.query ? { ...endpoint.query, ...patch.query } : endpoint.query,
})

/** The path goes below that of the base address, whose own parameters stay. */
export const render = ({ baseURL = "", path: given, query = {} }: Endpoint, input: EndpointInput): URL => {
  const url = new URL(baseURL)
  const [pathname = "", search = ""] = (typeof given === "string" ? given : given(input)).split("?", 2)
  url.pathname = `${url.pathname.replace(/\/+$/, "")}/${pathname.replace(/^\/+/, "")}`
  for (const [name, value] of [...new URLSearchParams(search), ...Object.entries(query)]) {
    url.searchParams.set(name, value)
  }
  return url
}
