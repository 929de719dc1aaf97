/*
 * Gives each request a number, keeps a waiter under it and settles that waiter when the answer
 * with the number arrives. Parse requests are posted at once, while projections and highlights
 * pass through transports that let one request of a key run at a time. Highlight answers are
 * merged into a state kept for their key, so they have to be applied in order and the state
 * dropped at the right moment. A broken worker fails everybody who waits and is replaced at the
 * next request, until the restarts are used up.
 */
import { createWorkerTransport } from "./createWorkerTransport.ts"
import { applyMarkdownWorkerResponse, type HighlightState, shouldReleaseMarkdownWorkerState } from "./HighlightState.ts"
import {
  MarkdownWorkerDisposedError,
  MarkdownWorkerSupersededError,
  MarkdownWorkerUnavailableError,
} from "./markdownWorkerErrors.ts"
import type {
  HighlightRequest,
  HighlightResponse,
  MarkdownProjection,
  ProjectRequest,
  WorkerRequest,
  WorkerResponse,
} from "./messages.ts"
import { Waiters } from "./Waiters.ts"

const mostLiveKeys = 200
/** A worker that breaks more often would do so with the next text, too. */
const mostRestarts = 3

/** What a client needs of the platform's workers. */
export type WorkerPort = Pick<Worker, "postMessage" | "terminate" | "addEventListener">

/** Asks a worker to render texts. It is started when somebody asks for the first time, and anew if it breaks. */
export const createMarkdownWorkerClient = (startWorker: () => WorkerPort) => {
  let worker: WorkerPort | undefined
  // Once set, this is final: `getWorker` throws from then on without trying to start another
  // worker.
  let failure: Error | undefined
  let restarts = 0
  // Shared by all kinds of request, so a number belongs to one waiter at most and is enough to
  // tell whose answer came.
  let counter = 0

  const parses = new Waiters<string>()
  const projections = new Waiters<MarkdownProjection>()
  const highlights = new Waiters<HighlightState>()
  /** The newest request of each code block, those that were asked for last at the end. */
  const latest = new Map<string, Pick<HighlightRequest, "id" | "complete">>()
  // What the answers so far add up to, by key. The next answer is merged into it.
  const states = new Map<string, HighlightState>()

  const post = (request: WorkerRequest) => worker?.postMessage(request)
  const projectTransport = createWorkerTransport<ProjectRequest>({
    post,
    supersede: ({ id }) => projections.take(id)?.reject(new MarkdownWorkerSupersededError()),
  })
  const highlightTransport = createWorkerTransport<HighlightRequest>({
    post,
    supersede: ({ id }) => highlights.take(id)?.reject(new MarkdownWorkerSupersededError()),
  })

  const start = () => {
    const started = startWorker()
    const breakWith = (message: string) => {
      // An event from a worker that has been replaced must not break its successor.
      if (worker === started) breakWorker(message)
    }
    started.addEventListener("message", ({ data }) => receive(data as WorkerResponse))
    started.addEventListener("error", ({ message }) => breakWith(message || "Markdown highlighting worker failed"))
    started.addEventListener("messageerror", () => breakWith("Markdown worker response failed"))
    return started
  }

  const breakWorker = (message: string) => {
    const reason = new Error(message)
    // The transports come first, so queued requests are rejected as superseded and the waiters
    // that remain get the reason. It also frees the keys, which would otherwise wait for answers
    // of a worker that is gone.
    highlightTransport.reset()
    projectTransport.reset()
    for (const waiters of [highlights, projections, parses]) waiters.fail(reason)
    states.clear()
    latest.clear()
    worker?.terminate()
    worker = undefined
    // The first three breaks raise the count to 3; the fourth finds it there and makes the failure
    // final.
    if (restarts === mostRestarts) failure = reason
    else restarts += 1
  }

  const getWorker = (): WorkerPort => {
    if (worker) return worker
    if (failure) throw new MarkdownWorkerUnavailableError(failure.message)
    try {
      worker = start()
      return worker
    } catch (error) {
      failure = error instanceof Error ? error : new Error(String(error))
      throw new MarkdownWorkerUnavailableError(failure.message)
    }
  }

  const receive = (response: WorkerResponse) => {
    const { id, type } = response
    if (type === "parse") return parses.take(id)?.resolve(response.html)
    // An error doesn't say which kind of request it belongs to, so the waiters are asked for its
    // number.
    if (type === "error" && parses.has(id)) return parses.take(id)?.reject(new Error(response.message))
    if (type === "project" || projections.has(id)) return receiveProjection(response)
    if (response.key !== undefined) receiveHighlight(response, response.key)
  }

  const receiveProjection = (response: WorkerResponse) => {
    const waiter = projections.take(response.id)
    if (response.type === "project") waiter?.resolve(response.projection)
    else waiter?.reject(refusalIn(response))
    // An error may come without a key, and then the waiter knows it. Without completing the key,
    // its queued request would never be posted.
    const key = waiter?.key ?? ("key" in response ? response.key : undefined)
    if (key !== undefined) projectTransport.complete(key, response.id)
  }

  const receiveHighlight = (response: WorkerResponse, key: string) => {
    const waiter = highlights.take(response.id)
    // Checked before merging, which would otherwise store a state for a key that is no longer
    // live.
    if (waiter && !latest.has(key)) waiter.reject(new MarkdownWorkerDisposedError())
    else if (response.type === "highlight") waiter?.resolve(merge(response))
    else waiter?.reject(refusalIn(response))
    // Reached for late answers as well; the transport ignores a number that isn't the active one
    // of the key.
    highlightTransport.complete(key, response.id)
  }

  const merge = (response: HighlightResponse) => {
    const { key, id } = response
    const state = applyMarkdownWorkerResponse(states.get(key), response)
    const newest = latest.get(key)
    // With requests 1 and 2 both complete, the answer to 1 keeps the state, as 2 still builds on
    // it, and the answer to 2 releases it.
    if (shouldReleaseMarkdownWorkerState(newest?.complete ?? false, newest?.id, id)) forget(key)
    else states.set(key, state)
    return state
  }

  const forget = (key: string) => {
    latest.delete(key)
    states.delete(key)
  }

  const disposeStreamingCode = (key: string): void => {
    forget(key)
    // Goes before `highlights.fail`, so that a queued request is rejected as superseded and only
    // the one under way as disposed.
    highlightTransport.dispose(key)
    highlights.fail(new MarkdownWorkerDisposedError(), key)
    post({ type: "dispose", key })
  }

  const keepLive = ({ key, id, complete }: HighlightRequest) => {
    // Setting a key that a `Map` already has keeps its old place, so it is deleted first to move
    // to the end.
    latest.delete(key)
    latest.set(key, { id, complete })
    const [oldest] = latest.keys()
    // Key 201 ends the one at the front. That is never the key just asked for, which stands at the
    // end.
    if (latest.size > mostLiveKeys && oldest !== undefined) disposeStreamingCode(oldest)
  }

  return {
    /** The HTML of a piece of markdown. */
    parseMarkdown: async (text: string): Promise<string> => {
      // Comes first in each kind of request: if no worker can be had, the promise is rejected
      // before a waiter or a key is left behind.
      getWorker()
      const id = ++counter
      // The waiter is there before the request is posted, so no answer can arrive without one.
      const html = parses.add(id)
      post({ type: "parse", id, text })
      return html
    },

    /** Splits a text, which may be unfinished, into blocks. */
    projectMarkdown: async (key: string, text: string, live: boolean): Promise<MarkdownProjection> => {
      getWorker()
      const id = ++counter
      const projection = projections.add(id, key)
      projectTransport.send({ type: "project", id, key, text, live })
      return projection
    },

    disposeMarkdownProjection: (key: string): void => {
      projectTransport.dispose(key)
      projections.fail(new MarkdownWorkerDisposedError(), key)
      // Does nothing if no worker is running, so ending a view never starts one.
      post({ type: "dispose", key })
    },

    /** The colours of a code block that may still grow. */
    highlightStreamingCode: async (
      key: string,
      text: string,
      language: string,
      complete = false,
    ): Promise<HighlightState> => {
      getWorker()
      const request: HighlightRequest = { type: "highlight", id: ++counter, key, text, language, complete }
      keepLive(request)
      const state = highlights.add(request.id, key)
      highlightTransport.send(request)
      return state
    },

    disposeStreamingCode,
  }
}

/**
 * An answer of another type than the waiter expects counts as superseded.
 */
const refusalIn = (response: WorkerResponse): Error =>
  response.type === "error" ? new Error(response.message) : new MarkdownWorkerSupersededError()
