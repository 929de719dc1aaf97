import {
  confirmUiConfirmPayloadSchema,
  confirmUiErrorResponseSchema,
  confirmUiOkResponseSchema,
  confirmUiRecommendationsResponseSchema,
  type ConfirmUiConfirmPayload,
  type ConfirmUiRecommendations,
} from "@vantelo/contracts/confirmUi"
import type * as z from "zod"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"
import { DazUrezidRecommendationsPendingError } from "./DazUrezidRecommendationsPendingError.ts"
import { type ConfirmUiHealth, healthResponseSchema } from "./healthResponseSchema.ts"

const HIGHEST_PORT = 65_535
const DEFAULT_TIMEOUT_MS = 10_000

export type RequestFetch = (url: string, init: RequestInit) => Promise<Response>

export interface ConfirmUiClientOptions {
  readonly fetch?: RequestFetch | undefined
  /** For each request. */
  readonly timeoutMs?: number | undefined
}

/** Speaks to the confirmation server of one project, and believes no answer of another form than agreed. */
export class ConfirmUiClient {
  readonly baseUrl: string
  readonly #fetch: RequestFetch
  readonly #timeoutMs: number

  constructor(port: number, { fetch = globalThis.fetch, timeoutMs = DEFAULT_TIMEOUT_MS }: ConfirmUiClientOptions = {}) {
    if (!Number.isSafeInteger(port) || port < 1 || port > HIGHEST_PORT) throw new Error("Confirm UI port is invalid")
    if (!Number.isSafeInteger(timeoutMs) || timeoutMs < 1) {
      throw new Error("Confirm UI timeout must be a positive integer")
    }
    this.baseUrl = `http://127.0.0.1:${port}`
    this.#fetch = fetch
    this.#timeoutMs = timeoutMs
  }

  health(): Promise<ConfirmUiHealth> {
    return this.request("/api/health", healthResponseSchema)
  }

  async recommendations(): Promise<ConfirmUiRecommendations> {
    try {
      return await this.request("/api/recommendations", confirmUiRecommendationsResponseSchema)
    } catch (failure) {
      if (isNotFound(failure)) throw new DazUrezidRecommendationsPendingError({ cause: failure })
      throw failure
    }
  }

  async confirm(payload: ConfirmUiConfirmPayload): Promise<void> {
    await this.request("/api/confirm", confirmUiOkResponseSchema, post(confirmUiConfirmPayloadSchema.parse(payload)))
  }

  async shutdown(): Promise<void> {
    await this.request("/api/shutdown", confirmUiOkResponseSchema, post({ reason: "vantelo" }))
  }

  async request<Schema extends z.ZodType>(
    endpoint: string,
    schema: Schema,
    init: RequestInit = {},
  ): Promise<z.infer<Schema>> {
    const { ok, status, text } = await this.#send(endpoint, init)
    const invalid = (what: string, cause: unknown) =>
      new DazUrezidAdapterError("CONFIRM_UI_INVALID_RESPONSE", `Confirm UI returned ${what}: ${endpoint}`, {
        status,
        cause,
      })
    const body = parsed(text, (cause) => invalid("invalid JSON", cause))
    if (ok) {
      const answer = schema.safeParse(body)
      if (answer.success) return answer.data
      throw invalid("an invalid success response", answer.error)
    }
    const refusal = confirmUiErrorResponseSchema.safeParse(body)
    if (refusal.success) throw new DazUrezidAdapterError("CONFIRM_UI_HTTP_ERROR", refusal.data.error, { status })
    throw invalid("an invalid error response", refusal.error)
  }

  /** The time limit holds until the whole answer is there. */
  async #send(endpoint: string, init: RequestInit) {
    try {
      const signal = AbortSignal.timeout(this.#timeoutMs)
      const response = await this.#fetch(`${this.baseUrl}${endpoint}`, { ...init, signal })
      return { ok: response.ok, status: response.status, text: await response.text() }
    } catch (cause) {
      throw new DazUrezidAdapterError("CONFIRM_UI_HTTP_ERROR", `Confirm UI request failed: ${endpoint}`, { cause })
    }
  }
}

const post = (body: unknown): RequestInit => ({
  method: "POST",
  headers: { "content-type": "application/json" },
  body: JSON.stringify(body),
})

const parsed = (text: string, describeFailure: (cause: unknown) => Error): unknown => {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw describeFailure(cause)
  }
}

const isNotFound = (failure: unknown) =>
  failure instanceof DazUrezidAdapterError && failure.code === "CONFIRM_UI_HTTP_ERROR" && failure.status === 404
