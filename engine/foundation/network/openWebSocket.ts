import type { WebSocket } from "ws"
import { getProxyForUrl } from "./ProxyEnv.ts"

/** Begins to open a WebSocket, through the proxy that the user has for requests to the same server. */
export const openWebSocket = async (url: string, headers: Readonly<Record<string, string>>): Promise<WebSocket> => {
  // Few providers need them, and the engine's start doesn't wait for them.
  const { WebSocket } = await import("ws")
  const proxy = getProxyForUrl(url.replace(/^ws/i, "http"))
  // One that speaks SOCKS would never answer.
  if (proxy && !/^https?:/i.test(proxy)) throw new Error("WebSockets can't go through this kind of proxy")
  // Who gives up before the proxy has answered would leave the connection to it behind.
  const closed = new AbortController()
  const options = { signal: closed.signal }
  const agent = proxy ? new (await import("https-proxy-agent")).HttpsProxyAgent(proxy, options) : undefined
  const socket = new WebSocket(url, { headers: { ...headers }, ...(agent && { agent }) })
  socket.once("close", () => closed.abort())
  // An error that nobody listens to, such as that of a connection given up, would end the process.
  return socket.on("error", () => {})
}
