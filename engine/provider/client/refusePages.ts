export class WebPageError extends Error {
  override readonly message =
    "The provider's address leads to a web page, not to a model. Check the address in its settings."
}

/**
 * An address that isn't quite right often leads to somebody's web page. That is no answer which could be better the next
 * time, so the user has to hear of it. Some servers call everything a page, hence the look at its beginning.
 */
export const refusePages =
  (inner: typeof fetch): typeof fetch =>
  async (...request) => {
    const response = await inner(...request)
    const isCalledPage = response.headers.get("content-type")?.includes("text/html")
    if (!response.ok || !response.body || !isCalledPage) return response
    const [start, body] = response.body.tee()
    const reader = start.getReader()
    const { value } = await reader.read()
    void reader.cancel()
    if (!/^\s*</.test(new TextDecoder().decode(value))) return new Response(body, response)
    void body.cancel()
    throw new WebPageError()
  }
