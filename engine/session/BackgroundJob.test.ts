import { assert, layer } from "@effect/vitest"
import { Deferred, Effect, Fiber, Layer } from "effect"
import * as BackgroundJob from "./BackgroundJob.ts"

/** Work that ends when it is told to. */
const held = Effect.map(Deferred.make<string, Error>(), (gate) => ({
  run: Deferred.await(gate),
  finish: (text: string) => Deferred.succeed(gate, text),
  fail: (message: string) => Deferred.fail(gate, new Error(message)),
}))

const task = { type: "task" }

layer(Layer.effect(BackgroundJob.Service, BackgroundJob.make))("background jobs", (it) => {
  const jobs = BackgroundJob.use

  it.effect("do what they are extended by one after the other, and give the last result", () =>
    Effect.gen(function* () {
      const [first, second] = [yield* held, yield* held]
      const order: Array<string> = []
      const noting = (name: string, run: Effect.Effect<string, Error>) =>
        Effect.andThen(
          Effect.sync(() => order.push(name)),
          run,
        )
      const { id } = yield* jobs.start({ ...task, run: noting("first", first.run) })
      assert.isTrue(yield* jobs.extend({ id, run: noting("second", second.run) }))
      assert.isTrue(yield* jobs.extend({ id, run: noting("third", Effect.succeed("three")) }))
      yield* second.finish("two")
      yield* Effect.yieldNow
      assert.deepStrictEqual(order, ["first"])
      yield* first.finish("one")
      const { info } = yield* jobs.wait({ id })
      assert.deepStrictEqual(order, ["first", "second", "third"])
      assert.deepInclude(info, { status: "completed", output: "three" })
      assert.isFalse(yield* jobs.extend({ id, run: Effect.succeed("four") }))
    }),
  )

  it.effect("end with the first failure, and what waits is never begun", () =>
    Effect.gen(function* () {
      const work = yield* held
      let begun = false
      const { id } = yield* jobs.start({ ...task, run: work.run })
      yield* jobs.extend({ id, run: Effect.sync(() => ((begun = true), "")) })
      yield* work.fail("no model")
      const { info } = yield* jobs.wait({ id })
      assert.deepInclude(info, { status: "error", error: "no model" })
      yield* Effect.yieldNow
      assert.isFalse(begun)
    }),
  )

  it.effect("keep their identifier while they run, and lose it to the next job afterwards", () =>
    Effect.gen(function* () {
      const work = yield* held
      const id = "ses_child"
      const started = yield* jobs.start({ ...task, id, run: work.run })
      assert.deepStrictEqual(yield* jobs.start({ type: "other", id, run: Effect.die("begun twice") }), started)
      yield* work.finish("one")
      yield* jobs.wait({ id })
      yield* jobs.start({ type: "other", id, run: Effect.succeed("two") })
      assert.deepInclude((yield* jobs.wait({ id })).info, { type: "other", output: "two" })
      assert.lengthOf(
        (yield* jobs.list()).filter((job) => job.id === id),
        1,
      )
    }),
  )

  it.effect("stop when they are cancelled, and everybody hears of the same end", () =>
    Effect.gen(function* () {
      let stopped = false
      const run = Effect.onInterrupt(Effect.never, () => Effect.sync(() => (stopped = true)))
      const { id } = yield* jobs.start({ ...task, run })
      const waiting = yield* Effect.forkChild(jobs.wait({ id }), { startImmediately: true })
      const cancelled = yield* jobs.cancel(id)
      assert.isTrue(stopped)
      assert.strictEqual(cancelled?.status, "cancelled")
      assert.deepStrictEqual((yield* Fiber.join(waiting)).info, cancelled)
      assert.deepStrictEqual(yield* jobs.cancel(id), cancelled)
    }),
  )

  it.effect("are waited for as long as the caller likes", () =>
    Effect.gen(function* () {
      const { id } = yield* jobs.start({ ...task, run: Effect.never })
      assert.deepInclude(yield* jobs.wait({ id, timeout: 0 }), { timedOut: true })
      assert.deepStrictEqual(yield* jobs.wait({ id: "job_unknown" }), { timedOut: false })
      yield* jobs.cancel(id)
    }),
  )

  it.effect("go to the background once", () =>
    Effect.gen(function* () {
      let promotions = 0
      const onPromote = Effect.andThen(
        Effect.sync(() => promotions++),
        Effect.fail("ignored"),
      )
      const started = yield* jobs.start({ ...task, metadata: { model: "m" }, onPromote, run: Effect.never })
      const waiting = yield* Effect.forkChild(jobs.waitForPromotion(started.id), { startImmediately: true })
      const promoted = yield* jobs.promote(started.id)
      assert.deepStrictEqual(promoted, { ...started, metadata: { model: "m", background: true } })
      assert.deepStrictEqual(yield* Fiber.join(waiting), promoted)
      assert.deepStrictEqual(yield* jobs.promote(started.id), promoted)
      assert.deepStrictEqual(yield* jobs.waitForPromotion(started.id), promoted)
      assert.strictEqual(promotions, 1)
      yield* jobs.cancel(started.id)
    }),
  )
})
