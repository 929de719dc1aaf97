/** How a request travels to its provider, and how the answer comes back. */
import type { Effect, Stream } from "effect"
import type { LLMAuth } from "../Auth.ts"
import type * as RequestExecutor from "../http/RequestExecutor.ts"
import type { LLMError } from "../LLMError.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import type { Endpoint } from "../route/Endpoint.ts"
import type * as WebSocketExecutor from "./WebSocketExecutor.ts"

export interface PrepareInput {
  readonly body: unknown
  readonly request: LLMRequest
  readonly endpoint: Endpoint
  readonly auth: LLMAuth
  readonly encodeBody: (body: unknown) => string
  /** The fields that the protocol writes itself, if it is known. */
  readonly ownFields?: ReadonlySet<string> | undefined
  /** Those that the route sends with each request. */
  readonly headers?: ((request: LLMRequest) => Readonly<Record<string, string>>) | undefined
}

export interface Runtime {
  readonly http: RequestExecutor.Interface
  readonly webSocket?: WebSocketExecutor.Interface | undefined
}

export interface Transport<Prepared = any, Frame = any, Options extends object = any> {
  readonly id: string
  /** How many milliseconds the other side may take to hang up after its last event. */
  readonly patience: number
  readonly with: (patch: Partial<Options>) => Transport<Prepared, Frame, Options>
  readonly prepare: (input: PrepareInput) => Effect.Effect<Prepared, LLMError>
  readonly frames: (prepared: Prepared, request: LLMRequest, runtime: Runtime) => Stream.Stream<Frame, LLMError>
}
