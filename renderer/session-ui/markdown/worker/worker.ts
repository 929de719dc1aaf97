/** Renders texts and code on a thread of its own, one request after the other. */
import type { HighlightRequest, WorkerRequest, WorkerResponse } from "../messages.ts"
import { createStreamingHighlighter } from "./codeHighlighter.ts"
import { createProjector } from "./projectBlocks.ts"
import { renderMarkdown } from "./renderMarkdown.ts"

/**
 * Both keep state per key from one request to the next, until that key is disposed of.
 */
const code = createStreamingHighlighter()
const texts = createProjector()

const highlight = async (request: HighlightRequest): Promise<WorkerResponse> => ({
  type: "highlight",
  id: request.id,
  key: request.key,
  ...(await code.highlight(request)),
})

/**
 * The order narrows the type: what is neither highlight nor parse is a request to project.
 */
const answerTo = async (request: Exclude<WorkerRequest, { type: "dispose" }>): Promise<WorkerResponse> => {
  if (request.type === "highlight") return highlight(request)
  const { id, text } = request
  if (request.type === "parse") return { type: "parse", id, html: await renderMarkdown(text) }
  const { key, live } = request
  return { type: "project", id, key, projection: { text, blocks: texts.project(key, text, live) } }
}

/**
 * The key is copied if the request has one, so that the sender can match the error to its block as
 * well as to the id.
 */
const failed = (request: Exclude<WorkerRequest, { type: "dispose" }>, error: unknown): WorkerResponse => ({
  type: "error",
  id: request.id,
  message: error instanceof Error ? error.message : String(error),
  ...("key" in request && { key: request.key }),
})

/**
 * Disposing waits in the same queue, so earlier requests for the key are done by then. It sends no
 * answer.
 */
const receive = async (request: WorkerRequest) => {
  if (request.type === "dispose") {
    texts.dispose(request.key)
    return code.dispose(request.key)
  }
  // An error becomes an answer here. If it rejected `last` instead, every later request would be
  // skipped.
  self.postMessage(await answerTo(request).catch((error: unknown) => failed(request, error)))
}

let last = Promise.resolve()

self.addEventListener("message", ({ data }: MessageEvent<WorkerRequest>) => {
  last = last.then(() => receive(data))
})
