/*
 * Checks the worker client against a fake worker, so that each test decides when an answer or a
 * failure arrives and in which order. The fake records what was posted and dispatches its events
 * synchronously. The client's methods post before they first wait, which is why the posted
 * requests can be checked right after a call. Request numbers start at 1 in each test and count
 * requests of all kinds together.
 */
import { beforeEach, expect, it } from "vitest"
import { createMarkdownWorkerClient, type WorkerPort } from "./createMarkdownWorkerClient.ts"
import type { HighlightResponse, WorkerRequest } from "./messages.ts"

/** A worker that answers only when the test does. */
class QuietWorker extends EventTarget implements WorkerPort {
  readonly posted: WorkerRequest[] = []
  isTerminated = false

  postMessage(request: WorkerRequest) {
    this.posted.push(request)
  }
  terminate() {
    this.isTerminated = true
  }
  answer(data: object) {
    this.dispatchEvent(new MessageEvent("message", { data }))
  }
  break(message = "") {
    this.dispatchEvent(new ErrorEvent("error", { message }))
  }
  /**
   * By default an answer with no tokens that continues the earlier state; `more` overrides single
   * fields.
   */
  highlighted(id: number, key: string, more: Partial<HighlightResponse> = {}) {
    this.answer({ type: "highlight", id, key, reset: false, language: "ts", stable: [], unstable: [], ...more })
  }
}

let workers: QuietWorker[] = []
let client: ReturnType<typeof createMarkdownWorkerClient>

beforeEach(() => {
  workers = []
  // A restart adds another worker to the list, so `workers[1]` is the one started after the first
  // break.
  client = createMarkdownWorkerClient(() => {
    const worker = new QuietWorker()
    workers.push(worker)
    return worker
  })
})

/**
 * Shows a request by its number, and one without a number, such as a disposal, by its type. The
 * default worker is looked up at each call, after the client has started it.
 */
const posted = (worker = workers[0]!) => worker.posted.map((request) => ("id" in request ? request.id : request.type))
const nameOf = (reason: Error) => reason.name
const messageOf = (reason: Error) => reason.message

it("posts one request of a key at a time, then the newest of those that came meanwhile", async () => {
  // Request 1 is posted and 2 is queued. Request 3 then takes the place of 2, which is rejected
  // without ever reaching the worker.
  const answers = ["a", "ab", "abc"].map((text) => client.highlightStreamingCode("k", text, "ts").catch(nameOf))
  const [worker] = workers as [QuietWorker]
  expect(posted()).toEqual([1])
  expect(await answers[1]).toBe("MarkdownWorkerSupersededError")
  worker.highlighted(1, "k", { reset: true, stable: [["a", ""]] })
  expect(posted()).toEqual([1, 3])
  // This answer has no reset, so "b" is added behind the "a" of the first one.
  worker.highlighted(3, "k", { stable: [["b", ""]], unstable: [["c", ""]] })
  expect(await answers[2]).toMatchObject({
    generation: 1,
    stable: [
      ["a", ""],
      ["b", ""],
    ],
    unstable: [["c", ""]],
  })
})

it("forgets a block with the answer to its last request, but not with an earlier one", async () => {
  const ask = (complete: boolean) => client.highlightStreamingCode("k", "a", "ts", complete)
  const first = ask(true)
  const second = ask(true)
  const [worker] = workers as [QuietWorker]
  // Request 2 is the newest by now, so this answer leaves the state in place although its own
  // request was complete. The second answer then adds to it, which gives lengths 1 and 2.
  worker.highlighted(1, "k", { reset: true, stable: [["a", ""]] })
  worker.highlighted(2, "k", { stable: [["b", ""]] })
  expect([(await first).stable.length, (await second).stable.length]).toEqual([1, 2])
  const third = ask(false)
  worker.highlighted(3, "k", { stable: [["c", ""]] })
  // The answer to request 2 released the state, so "c" stands alone and the generation is 0 again.
  expect(await third).toMatchObject({ generation: 0, stable: [["c", ""]] })
})

it("a block that nobody shows any more ends its requests, and late answers to them are dropped", async () => {
  const answers = ["a", "ab"].map((text) => client.highlightStreamingCode("k", text, "ts").catch(nameOf))
  client.disposeStreamingCode("k")
  // The two errors differ because request 1 was under way while request 2 was still queued, and
  // the queue is dropped first.
  expect(await Promise.all(answers)).toEqual(["MarkdownWorkerDisposedError", "MarkdownWorkerSupersededError"])
  const next = client.highlightStreamingCode("k", "b", "ts")
  const [worker] = workers as [QuietWorker]
  // Nobody waits for number 1 any more, and it isn't the active request of the key either, so "a"
  // must not show up in the state of request 3.
  worker.highlighted(1, "k", { stable: [["a", ""]] })
  worker.highlighted(3, "k", { stable: [["b", ""]] })
  expect((await next).stable).toEqual([["b", ""]])
  expect(posted()).toEqual([1, "dispose", 3])
})

it("keeps 200 blocks, and ends the one that was asked for longest ago", async () => {
  const first = client.highlightStreamingCode("0", "a", "ts").catch(nameOf)
  const second = client.highlightStreamingCode("1", "a", "ts").catch(nameOf)
  // Asking again moves "0" behind "1". The loop brings the keys to 201, from "0" to "200", so "1"
  // is the oldest and has to go.
  void client.highlightStreamingCode("0", "ab", "ts").catch(() => {})
  for (let key = 2; key <= 200; key++) void client.highlightStreamingCode(`${key}`, "a", "ts").catch(() => {})
  expect(await second).toBe("MarkdownWorkerDisposedError")
  workers[0]!.highlighted(1, "0", { stable: [["a", ""]] })
  expect(await first).toMatchObject({ stable: [["a", ""]] })
})

it("tells failures of the worker by their message, and answers nobody waits for do no harm", async () => {
  const parse = client.parseMarkdown("a").catch(messageOf)
  const projection = client.projectMarkdown("v", "a", true).catch(messageOf)
  const [worker] = workers as [QuietWorker]
  worker.answer({ type: "parse", id: 99, html: "" })
  // These errors carry no key, so the client has to find the waiting request by its number.
  worker.answer({ type: "error", id: 1, message: "no markdown" })
  worker.answer({ type: "error", id: 2, message: "no blocks" })
  expect([await parse, await projection]).toEqual(["no markdown", "no blocks"])
  void client.projectMarkdown("v", "ab", true)
  // Request 3 has the key of the failed request 2. That it was posted shows that an error frees
  // the key, too.
  expect(posted()).toEqual([1, 2, 3])
})

it("a worker that breaks is started anew, a few times", async () => {
  // Four rounds use up the first worker and its three restarts. The request after them is refused
  // with the last message, and no fifth worker is started.
  for (let round = 0; round < 4; round++) {
    const waiting = client.parseMarkdown("a").catch(messageOf)
    // An empty message makes the client use its own text.
    workers[round]!.break(round === 0 ? "" : "out of memory")
    expect(await waiting).toBe(round === 0 ? "Markdown highlighting worker failed" : "out of memory")
    expect(workers[round]!.isTerminated).toBe(true)
  }
  await expect(client.parseMarkdown("a")).rejects.toMatchObject({
    name: "MarkdownWorkerUnavailableError",
    message: "out of memory",
  })
  expect(workers).toHaveLength(4)
})

it("a worker that can't be started is not tried again, and ending what never began starts none", async () => {
  let starts = 0
  const refused = createMarkdownWorkerClient(() => {
    starts += 1
    throw new Error("blocked")
  })
  refused.disposeMarkdownProjection("v")
  refused.disposeStreamingCode("k")
  // Disposing posts only to a worker that is already there.
  expect(starts).toBe(0)
  expect(await refused.parseMarkdown("a").catch(messageOf)).toBe("blocked")
  expect(await refused.projectMarkdown("v", "a", true).catch(nameOf)).toBe("MarkdownWorkerUnavailableError")
  // The second request is refused because of the remembered failure, without another attempt to
  // start.
  expect(starts).toBe(1)
})
