import { randomBytes } from "node:crypto"
import type { IncomingMessage, ServerResponse } from "node:http"
import type { Pages } from "../port/Pages.ts"
import { type DevToolsSession, quietly } from "./DevTools.ts"
import { LoopbackServer } from "./LoopbackServer.ts"
import { hostPage, isPage, pageOrigin, toPageAddress } from "./pageAddress.ts"

/** The network log leaves out what this one says. */
const secretHeader = "authorization"

/** The windows whose pages ask. */
export interface AskingWindows {
  /** Resolves when this frame can take a page. */
  prepared(frameId: string): Promise<void>
  /** Whether it has to stay where it is. */
  refuse(frameId: string, url: string): boolean
}

type Handler = (request: Request) => Response | Promise<Response>

const notFound: Handler = () => new Response("Not found", { status: 404 })

/**
 * Serves the pages. The browser asks the host about each request to their address, and the host sends it on to a
 * server on the loopback interface, which wants a secret of this run. That is faster than passing contents through the
 * debugging protocol.
 */
export class PageServer implements Pages {
  readonly origin = pageOrigin
  readonly #server = new LoopbackServer((request, response) => void this.#answer(request, response))
  readonly #secret = randomBytes(24).toString("hex")
  #handler = notFound

  serve(handler: Handler): void {
    this.#handler = handler
    // Node loads its web classes with the first of them, which takes longer than a page does.
    new Request(pageOrigin)
  }

  /** Takes over the requests to the pages' address, and those for other pages. */
  async intercept(browser: DevToolsSession, windows: AskingWindows): Promise<void> {
    const address = await this.#server.address()
    browser.on("Fetch.requestPaused", ({ requestId, request, frameId }) => {
      const fail = (errorReason: "Aborted" | "Failed") =>
        void quietly(browser.send("Fetch.failRequest", { requestId, errorReason }))
      if (isPage(request.url)) {
        const url = address + request.url.slice(pageOrigin.length)
        const headers = Object.entries({ ...request.headers, [secretHeader]: this.#secret })
        const entries = headers.map(([name, value]) => ({ name, value }))
        const passOn = () => void quietly(browser.send("Fetch.continueRequest", { requestId, url, headers: entries }))
        windows.prepared(frameId).then(passOn, () => fail("Failed"))
      } else if (request.url === hostPage) {
        void quietly(browser.send("Fetch.fulfillRequest", { requestId, responseCode: 200 }))
      } else if (windows.refuse(frameId, request.url)) fail("Aborted")
      else void quietly(browser.send("Fetch.continueRequest", { requestId }))
    })
    const patterns = [{ urlPattern: `${pageOrigin}/*` }, { urlPattern: "http*", resourceType: "Document" as const }]
    await browser.send("Fetch.enable", { patterns })
  }

  close(): void {
    this.#server.close()
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (request.headers[secretHeader] !== this.#secret) response.writeHead(403).end()
      else await this.#servePage(request, response)
    } catch {
      // The page went away in the middle, or the handler failed.
      if (response.headersSent) response.destroy()
      else response.writeHead(500).end()
    }
  }

  async #servePage(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== "GET" && request.method !== "HEAD") return void response.writeHead(405).end()
    const answer = await this.#handler(pageRequest(request))
    // A stream would take longer than the page that it brings.
    const body = request.method === "GET" ? new Uint8Array(await answer.arrayBuffer()) : undefined
    response.writeHead(answer.status, answer.statusText, pageHeaders(answer.headers)).end(body)
  }
}

const pageRequest = ({ url, method, headers }: IncomingMessage): Request => {
  const own = Object.entries(headers).filter(([name]) => name !== secretHeader)
  return new Request(toPageAddress(`${pageOrigin}${url}`), {
    method: method ?? "GET",
    headers: own.flatMap(([name, value]) => [value].flat().map((one): [string, string] => [name, one ?? ""])),
  })
}

/** In a policy that comes as a header, `'self'` would mean the hidden server. */
const pageHeaders = (headers: Headers): Record<string, string> => {
  const policy = headers.get("content-security-policy")?.replaceAll("'self'", pageOrigin)
  return {
    "cache-control": "no-cache",
    ...Object.fromEntries(headers),
    ...(policy !== undefined && { "content-security-policy": policy }),
  }
}
