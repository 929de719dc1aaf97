import { assert, describe, layer } from "@effect/vitest"
import { Effect, Fiber, Layer } from "effect"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as Location from "../foundation/event/Location.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import { disposeInstance } from "../foundation/instance/instanceRegistry.ts"
import { inDirectory, withEvents } from "../permission/testing/inDirectory.ts"
import * as QuestionV2 from "./next/QuestionV2.ts"
import * as Question from "./Question.ts"

const directory = AbsolutePath.make("/project")
const location = Layer.succeed(Location.Service, { directory, project: { id: ProjectID.make("p"), directory } })

const ask = (header: string) => ({
  sessionID: SessionID.make("ses_1"),
  questions: [{ question: "Which one?", header, options: [{ label: "Red", description: "Like a rose" }] }],
})

const dismissed = "The user dismissed this question"

describe.each([
  ["older", "question", Question.use, withEvents([Question.node])],
  ["newer", "question.v2", QuestionV2.use, withEvents([QuestionV2.node], [Location.node, location])],
] as const)("questions of the %s generation", (_, event, generation, services) => {
  // Both have the same operations.
  const use = generation as typeof Question.use

  /** Asks, and goes on while the question waits. */
  const asking = Effect.fnUntraced(function* (header: string) {
    yield* use.list()
    const fiber = yield* Effect.forkChild(Effect.result(use.ask(ask(header))), { startImmediately: true })
    const id = (yield* use.list()).at(-1)?.id ?? assert.fail("nothing waits")
    return { id, fiber }
  })

  const headers = Effect.map(use.list(), (requests) => requests.map(({ questions }) => questions[0]?.header))

  layer(services as Layer.Layer<Question.Service | EventV2Bridge.Service>)((it) => {
    it.effect("wait for the user, each for its own answers", () =>
      Effect.gen(function* () {
        const heard: Array<string> = []
        const stop = yield* EventV2Bridge.use.listen(({ type, data }) =>
          Effect.sync(() => heard.push(`${type} ${data.requestID ?? data.id}`)),
        )
        const [colour, size, shape] = [yield* asking("Colour"), yield* asking("Size"), yield* asking("Shape")]
        assert.deepStrictEqual(yield* headers, ["Colour", "Size", "Shape"])
        yield* use.reply({ requestID: size.id, answers: [["Small", "my own"]] })
        yield* use.reject(colour.id)
        assert.deepInclude(yield* Fiber.join(size.fiber), { success: [["Small", "my own"]] })
        assert.deepNestedPropertyVal(yield* Fiber.join(colour.fiber), "failure.message", dismissed)
        yield* Fiber.interrupt(shape.fiber)
        assert.deepStrictEqual(yield* headers, [])
        yield* stop
        const asked = [colour, size, shape].map(({ id }) => `${event}.asked ${id}`)
        assert.deepStrictEqual(heard, [...asked, `${event}.replied ${size.id}`, `${event}.rejected ${colour.id}`])
      }).pipe(inDirectory),
    )

    it.effect("can be answered once", () =>
      Effect.gen(function* () {
        const { id } = yield* asking("Colour")
        yield* use.reply({ requestID: id, answers: [] })
        assert.strictEqual((yield* Effect.flip(use.reply({ requestID: id, answers: [] }))).requestID, id)
        assert.strictEqual((yield* Effect.flip(use.reject(id))).requestID, id)
      }).pipe(inDirectory),
    )
  })
})

layer(withEvents([Question.node]))("a question", (it) => {
  it.effect("is dismissed with its instance", () =>
    Effect.gen(function* () {
      yield* Question.use.list()
      const waiting = yield* Effect.forkChild(Effect.flip(Question.use.ask(ask("Colour"))), { startImmediately: true })
      const { directory } = (yield* InstanceRef)!
      yield* Effect.promise(() => disposeInstance(directory))
      assert.strictEqual((yield* Fiber.join(waiting)).message, dismissed)
    }).pipe(inDirectory),
  )
})
