import { extname, isAbsolute, join, relative } from "node:path"
import { application } from "../../application.ts"
import { write } from "../../logs/runLog.ts"
import { isRendererUrl, rendererRoot } from "../rendererAddress.ts"
import { developmentServer, fetchFresh } from "./developmentServer.ts"
import { pagePolicies } from "./pagePolicies.ts"
import { readPageFile } from "./readPageFile.ts"

/** From here on, windows find the pages at their address, once the application is `ready` to answer them. */
export const registerRendererProtocol = (ready: Promise<unknown>): void =>
  application().host.pages.serve(async (request) => {
    await ready
    return answerPage(request)
  })

/** Answers a request with one of the files below the root, and never with any other. */
export const answerPage = async (request: Request, root = rendererRoot): Promise<Response> => {
  const { url } = request
  if (!isRendererUrl(url)) return refuse("rejected host", { url })
  const file = fileOf(url, root)
  if (file === undefined || !isBelow(root, file)) return refuse("rejected path", { url, file })
  try {
    const server = developmentServer()
    const response = await (server ? fetchFresh(server, request) : readPageFile(file, request.headers.get("range")))
    const { status, statusText } = response
    if (status >= 400) write("protocol", "fetch failed", { url, file, status, statusText }, "error")
    // By the file's name: the address may spell it with percent signs.
    const policies = extname(file).toLowerCase() === ".html" ? pagePolicies() : {}
    for (const [name, value] of Object.entries(policies)) response.headers.set(name, value)
    return response
  } catch (error) {
    write("protocol", "fetch error", { url, file, error }, "error")
    return notFound()
  }
}

const notFound = () => new Response("Not found", { status: 404 })

const refuse = (reason: string, details: object) => {
  write("protocol", reason, details, "warn")
  return notFound()
}

/** Undefined for an address with a percent sign that has nothing to decode behind it. */
const fileOf = (url: string, root: string): string | undefined => {
  try {
    return join(root, decodeURIComponent(new URL(url).pathname))
  } catch {
    return undefined
  }
}

const isBelow = (root: string, file: string) => {
  const path = relative(root, file)
  return !path.startsWith("..") && !isAbsolute(path)
}
