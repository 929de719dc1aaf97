/** Requests to the engine that a remote workspace is. */
import { Effect, Schema } from "effect"
import type * as HttpClient from "effect/http/HttpClient"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import type { RemoteTarget } from "../../plugin/WorkspaceAdapter.ts"

/** An answer that says no. */
export class Refused extends Schema.TaggedError<Refused>()("WorkspaceRequestRefused", {
  status: Schema.Finite,
  body: Schema.String,
}) {
  override get message() {
    return `HTTP ${this.status} ${this.body}`
  }
}

/** The address may have a path of its own. */
export const addressAt = ({ url }: RemoteTarget, path: string): URL => {
  const address = new URL(url)
  address.pathname = address.pathname.replace(/\/$/, "") + path
  address.search = ""
  address.hash = ""
  return address
}

export const make = (http: HttpClient.HttpClient) => {
  const execute = Effect.fnUntraced(function* (target: RemoteTarget, request: HttpClientRequest.HttpClientRequest) {
    const response = yield* http.execute(HttpClientRequest.setHeaders(request, target.headers ?? {}))
    if (response.status >= 200 && response.status < 300) return response
    const body = yield* Effect.orElseSucceed(response.text, () => "")
    return yield* new Refused({ status: response.status, body })
  })
  return {
    get: (target: RemoteTarget, path: string, accept = "*/*") =>
      execute(target, HttpClientRequest.get(addressAt(target, path), { headers: { accept } })),
    post: (target: RemoteTarget, path: string, body: unknown = {}) =>
      execute(target, HttpClientRequest.bodyJsonUnsafe(HttpClientRequest.post(addressAt(target, path)), body)),
  }
}
export type RemoteEngine = ReturnType<typeof make>
