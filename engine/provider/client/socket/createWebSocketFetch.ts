/**
 * Sends the streamed questions of a conversation to OpenAI over a socket that stays open between them, which is faster than
 * a request for each:
 *
 *     const fetch = createWebSocketFetch()
 *     createOpenAI({ fetch })
 *
 * Everything else goes over HTTP, and so does a conversation whose sockets keep breaking.
 */
import type { WebSocket } from "ws"
import { providerFetch } from "../../../foundation/network/providerFetch.ts"
import { normalizeHeaders } from "../../normalizeHeaders.ts"
import { recordIn } from "../../../foundation/network/readObject.ts"
import { connectResponsesWebSocket } from "./connectResponsesWebSocket.ts"
import type { Refusal } from "./responseEvent.ts"
import { type Ending, isAbortError, streamResponsesWebSocket } from "./streamResponsesWebSocket.ts"

/** Marks requests for a title, which must not hold up the conversation. It never leaves the engine. */
export const TITLE_HEADER = "x-tessaret-title"

interface Options {
  readonly httpFetch?: typeof fetch
  /** In place of the requests' own addresses. */
  readonly url?: string
  /** Which servers speak this way. Others that a configuration names are spared the attempt. */
  readonly isAllowed?: (url: URL) => boolean
  /** These are in milliseconds. */
  readonly connectTimeout?: number
  readonly idleTimeout?: number
  readonly maxConnectionAge?: number
  /** How often in a row a conversation's answers may break before it goes on over HTTP. */
  readonly streamRetries?: number
}

export interface WebSocketFetch {
  (...request: Parameters<typeof fetch>): Promise<Response>
  readonly close: () => void
  /** Hangs up for this conversation. */
  readonly remove: (sessionID: string) => void
}

interface Connection {
  readonly socket: WebSocket
  readonly openedAt: number
  /** Only the first request on a socket tells who asks. */
  readonly authorization: string | undefined
}

interface Conversation {
  connection?: Connection | undefined
  lastUsedAt: number
  isBusy: boolean
  failures: number
}

export const withoutInternalHeaders = <Init extends RequestInit | undefined>(init: Init): Init => {
  if (!init?.headers) return init
  const headers = new Headers(init.headers)
  headers.delete(TITLE_HEADER)
  return { ...init, headers }
}

/** The conversation that a request belongs to and what it asks, if a socket can carry it. */
const questionIn = ({ pathname }: URL, { method, body, headers: given }: RequestInit) => {
  const headers = new Headers(given)
  const session = headers.get("x-session-affinity") || headers.get("session-id")
  const isTitle = headers.get(TITLE_HEADER) === "true"
  if (method !== "POST" || !session || isTitle || !pathname.endsWith("/responses")) return undefined
  const question = recordIn(body)
  // Chat completions may have been led here. They speak another language.
  return question?.["stream"] && question["input"] ? { session, question } : undefined
}

const failuresAfter = (ending: Ending, before: number): number => {
  if (ending === "too big") return Infinity
  return ending === "broken" ? before + 1 : 0
}

/** Where sockets are blocked, each attempt can take as long as the limit for connecting. */
const blockade = 600_000

const longestPause = 60_000

export const createWebSocketFetch = (options: Options = {}): WebSocketFetch => {
  const { httpFetch = providerFetch, connectTimeout = 15_000, idleTimeout = 300_000 } = options
  const { maxConnectionAge = 3_300_000, streamRetries = 5, isAllowed = () => true } = options
  const conversations = new Map<string, Conversation>()
  let blockedUntil = 0

  const hangUp = (conversation: Conversation) => {
    conversation.connection?.socket.terminate()
    conversation.connection = undefined
  }

  const isGivenUp = ({ failures }: Conversation) => failures > streamRetries

  const prune = () => {
    for (const [session, conversation] of conversations) {
      const isIdle = !conversation.isBusy && Date.now() - conversation.lastUsedAt >= idleTimeout
      if (!isIdle || isGivenUp(conversation)) continue
      hangUp(conversation)
      conversations.delete(session)
    }
  }
  const pruning = setInterval(prune, Math.min(idleTimeout, longestPause)).unref()

  const conversationOf = (session: string): Conversation => {
    const present = conversations.get(session) ?? { lastUsedAt: 0, isBusy: false, failures: 0 }
    conversations.set(session, present)
    return present
  }

  const socketFor = async (conversation: Conversation, url: string, { headers: given, signal }: RequestInit) => {
    const { connection, lastUsedAt } = conversation
    const headers = normalizeHeaders(new Headers(given))
    const { authorization } = headers
    const now = Date.now()
    // A machine that has slept still takes its old sockets for open.
    const isFresh = connection && now - connection.openedAt < maxConnectionAge && now - lastUsedAt < idleTimeout
    const isOpen = connection?.socket.readyState === connection?.socket.OPEN
    if (isFresh && isOpen && connection.authorization === authorization) return connection.socket
    hangUp(conversation)
    const socket = await connectResponsesWebSocket({ url, headers, timeout: connectTimeout, signal })
    conversation.connection = { socket, openedAt: Date.now(), authorization }
    return socket
  }

  const release = (session: string, conversation: Conversation, ending: Ending) => {
    conversation.isBusy = false
    conversation.lastUsedAt = Date.now()
    conversation.failures = failuresAfter(ending, conversation.failures)
    const isRemoved = conversations.get(session) !== conversation
    if (ending !== "complete" || isRemoved) hangUp(conversation)
  }

  const websocketFetch = async (input: Parameters<typeof fetch>[0], init: RequestInit = {}): Promise<Response> => {
    const request = withoutInternalHeaders(init)
    const overHTTP = () => httpFetch(input, request)
    const address = new URL(input instanceof Request ? input.url : input)
    const found = questionIn(address, init)
    if (!found || !isAllowed(address) || Date.now() < blockedUntil) return overHTTP()
    const conversation = conversationOf(found.session)
    if (conversation.isBusy || isGivenUp(conversation)) return overHTTP()

    conversation.isBusy = true
    const { signal } = request
    let socket: WebSocket
    try {
      socket = await socketFor(conversation, options.url ?? address.href, request)
    } catch {
      conversation.isBusy = false
      if (!isAbortError(signal?.reason)) blockedUntil = Math.max(blockedUntil, Date.now() + blockade)
      signal?.throwIfAborted()
      return overHTTP()
    }
    const onEnd = (ending: Ending) => release(found.session, conversation, ending)
    const { response, first } = streamResponsesWebSocket({ socket, body: found.question, idleTimeout, signal, onEnd })
    const outcome = await first
    if (outcome === "broken" && isGivenUp(conversation)) return overHTTP()
    return typeof outcome === "string" ? response : (refusalAsResponse(outcome) ?? response)
  }

  return Object.assign(websocketFetch, {
    close: () => {
      clearInterval(pruning)
      blockedUntil = Infinity
      for (const conversation of conversations.values()) hangUp(conversation)
      conversations.clear()
    },
    remove: (session: string) => {
      const conversation = conversations.get(session)
      if (conversation) hangUp(conversation)
      conversations.delete(session)
    },
  })
}

/** The model's client knows what to do with the answers of HTTP, such as one to come back later. */
const refusalAsResponse = ({ status, headers, body }: Refusal): Response | undefined =>
  status >= 400 && status < 600
    ? new Response(body, { status, headers: { "content-type": "application/json", ...headers } })
    : undefined
