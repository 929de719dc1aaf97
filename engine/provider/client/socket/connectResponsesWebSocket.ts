import type { WebSocket } from "ws"
import { openWebSocket } from "../../../foundation/network/openWebSocket.ts"

const PROTOCOL_HEADER = "responses_websockets=2026-02-06"

export const toWebSocketUrl = (url: string): string => url.replace(/^http/, "ws")

/** Tells why a socket has closed, as far as the other side said it. */
export const closeMessage = (text: string, code: number, reason: Buffer): string => {
  const details = [`code ${code}`, ...(code === 1009 ? ["message too big"] : []), String(reason)].filter(Boolean)
  return `${text} (${details.join(": ")})`
}

interface Options {
  readonly url: string
  /** With names in lower case. */
  readonly headers: Readonly<Record<string, string>>
  /** In milliseconds. */
  readonly timeout: number
  readonly signal?: AbortSignal | null | undefined
}

/** Gives a socket that is open. */
export const connectResponsesWebSocket = async ({ url, headers, timeout, signal }: Options): Promise<WebSocket> => {
  signal?.throwIfAborted()
  const { "content-length": _, ...others } = headers
  const socket = await openWebSocket(toWebSocketUrl(url), { "openai-beta": PROTOCOL_HEADER, ...others })
  const { promise, resolve, reject } = Promise.withResolvers<WebSocket>()
  const timer = setTimeout(() => reject(new Error("WebSocket connect timed out")), timeout)
  const abort = () => reject(signal?.reason)
  const close = (code: number, reason: Buffer) =>
    reject(new Error(closeMessage("WebSocket closed before open", code, reason)))
  signal?.addEventListener("abort", abort)
  socket
    .once("open", () => resolve(socket))
    .once("error", reject)
    .once("close", close)
  if (signal?.aborted) abort()
  try {
    return await promise
  } catch (error) {
    socket.terminate()
    throw error
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener("abort", abort)
    socket.off("error", reject).off("close", close)
  }
}
