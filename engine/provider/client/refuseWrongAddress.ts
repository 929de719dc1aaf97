import { APICallError } from "ai"
import { beginningOf } from "./beginningOf.ts"

/** Counts as the provider's refusal: nothing would be better the next time, and its user has to hear of it. */
export class WrongAddressError extends APICallError {
  constructor(url: string, trouble: string) {
    super({
      message: `The provider's address ${trouble}. Check the address in its settings.`,
      url,
      requestBodyValues: {},
      // "Misdirected Request"
      statusCode: 421,
    })
  }
}

/** What stands for a variable may still become an address. */
export const requireWebAddress = (address: string): string => {
  if (/^(?:https?:\/\/|\$\{)/i.test(address)) return address
  throw new WrongAddressError(address, "doesn't begin with https:// or http://")
}

/** How a server answers those without a key, and those who only look. */
const refusals: ReadonlySet<number> = new Set([401, 403, 404, 405])

/** Where another server answers that got neither key nor question, its refusal tells nothing. */
const requireSameServer = (address: string, { redirected, url, status, body }: Response) => {
  if (!redirected || !refusals.has(status)) return
  const { origin, pathname } = new URL(url)
  if (origin === new URL(address).origin) return
  void body?.cancel()
  throw new WrongAddressError(address, `leads on to ${origin}${pathname}`)
}

/**
 * An address that isn't quite right often leads to somebody's web page. Some servers call everything a page, hence the look
 * at its beginning.
 */
export const refuseWrongAddress =
  (inner: typeof fetch): typeof fetch =>
  async (input, init) => {
    const address = requireWebAddress(input instanceof Request ? input.url : String(input))
    const response = await inner(input, init)
    requireSameServer(address, response)
    const isCalledPage = response.headers.get("content-type")?.includes("text/html")
    if (!response.ok || !isCalledPage) return response
    const [beginning, whole] = await beginningOf(response)
    if (!beginning.startsWith("<")) return whole
    void whole.body?.cancel()
    throw new WrongAddressError(address, "leads to a web page, not to a model")
  }
