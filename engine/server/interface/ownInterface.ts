/** The web interface that comes with the engine: files of a folder, and one page for every address that no route takes. */
import { join, sep } from "node:path"
import { Config, Effect } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { pathOf } from "../requestAddress.ts"
import { policyFor } from "./contentPolicy.ts"

/** Where its build puts it, unless the engine is told another folder. */
export const interfaceFolder = Config.String("TESSARET_UI_FOLDER").pipe(
  Config.withDefault(join(import.meta.dirname, "..", "..", "dist", "interface")),
)

const page = "index.html"

/** The files by their paths in the interface. Only these are ever read, whatever a request asks for. */
export const findInterface = Effect.fnUntraced(function* (folder: string) {
  const { glob } = yield* FSUtil.Service
  const found = yield* Effect.orElseSucceed(glob("**/*", { cwd: folder, include: "file" }), () => [])
  const files = new Map(found.map((path) => [path.replaceAll(sep, "/"), join(folder, path)]))
  return files.has(page) ? files : undefined
})

const notFound = HttpServerResponse.empty({ status: 404 })

/** A page that loads pictures from elsewhere could tell their servers what the agent has read. */
const headersFor = (contentType: string, body: Uint8Array) =>
  contentType.startsWith("text/html")
    ? { "content-security-policy": policyFor(new TextDecoder().decode(body), "") }
    : undefined

/** A program that calls a route which doesn't exist has to hear so: only who asks for a page gets it. */
const wantsPage = ({ headers }: HttpServerRequest) => headers["accept"]?.includes("text/html") ?? false

export const ownInterface = (files: ReadonlyMap<string, string>) =>
  Effect.gen(function* () {
    const request = yield* HttpServerRequest
    const { readFile } = yield* FSUtil.Service
    const file = files.get(pathOf(request.url).replace(/^\//, "")) ?? (wantsPage(request) ? files.get(page) : undefined)
    const body = file && (yield* Effect.orElseSucceed(readFile(file), () => undefined))
    if (!file || !body) return notFound
    const contentType = FSUtil.mimeType(file)
    const headers = headersFor(contentType, body)
    return HttpServerResponse.uint8Array(body, { contentType, ...(headers && { headers }) })
  })
