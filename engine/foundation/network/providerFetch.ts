/**
 * Fetches as models need it: through the user's proxy, and for as long as it takes. A model may think for more than the
 * five minutes after which the platform gives up; whoever calls sets the limits.
 */
import type { Dispatcher } from "undici"
import { isSecretName } from "../log/secrets.ts"
import { getProxyForUrl, withKnownScheme } from "./ProxyEnv.ts"

const patience = { headersTimeout: 0, bodyTimeout: 0 }

/** By the address of the proxy. They keep the connections. */
const dispatchers = new Map<string | undefined, Dispatcher>()

const dispatcherFor = async (url: string | URL): Promise<Dispatcher> => {
  // Loading it takes a while, which the engine's start need not wait for.
  const { Agent, ProxyAgent } = await import("undici")
  const proxy = getProxyForUrl(url)
  const dispatcher =
    dispatchers.get(proxy) ??
    (proxy ? new ProxyAgent({ ...patience, uri: withKnownScheme(proxy) }) : new Agent(patience))
  dispatchers.set(proxy, dispatcher)
  return dispatcher
}

const withoutKeys = (headers: object) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !isSecretName(name)))

/** An address may send a request on to another host. The platform keeps only `authorization` from it, not `x-api-key`. */
const forHost =
  (host: string): Dispatcher.DispatcherComposeInterceptor =>
  (dispatch) =>
  (options, handler) => {
    const isSame = new URL(String(options.origin)).host === host
    return dispatch(isSame ? options : { ...options, headers: withoutKeys({ ...options.headers }) }, handler)
  }

/** Where only the path has moved, the whole question is meant to follow. The platform would go on without it. */
const withQuestion: Dispatcher.DispatcherComposeInterceptor = (dispatch) => (options, handler) => {
  const { origin } = new URL(String(options.origin))
  const start = handler.onResponseStart?.bind(handler)
  handler.onResponseStart = (controller, status, headers, ...rest) => {
    const hasMoved = status === 301 || status === 302
    const isNear = hasMoved && URL.parse(String(headers["location"]), origin)?.origin === origin
    return start?.(controller, isNear ? 308 : status, headers, ...rest)
  }
  return dispatch(options, handler)
}

export const providerFetch: typeof fetch = async (input, init) => {
  const url = new URL(input instanceof Request ? input.url : input)
  const dispatcher = (await dispatcherFor(url)).compose(withQuestion, forHost(url.host))
  const options: object = { ...init, dispatcher }
  return fetch(input, options)
}
