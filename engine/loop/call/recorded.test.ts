import { assert, layer } from "@effect/vitest"
import { Effect, Tracer } from "effect"
import { loopServices, openAgent } from "../testing/agentMachine.ts"
import { usage } from "../../testing/answers.ts"

const spansOf = Effect.fnUntraced(function* (openTelemetry: boolean) {
  const spans: Array<Tracer.Span> = []
  const tracer = Tracer.make({
    span: (options) => {
      const span = new Tracer.NativeSpan(options)
      spans.push(span)
      return span
    },
  })
  const answer = ["A secret answer", usage({ input: 120, output: 9 })]
  const { ask, sessionID } = yield* openAgent(() => answer, { config: { experimental: { openTelemetry } } })
  yield* Effect.withTracer(ask("A secret question"), tracer)
  const calls = spans
    .filter(({ name }) => name === "session.llm")
    .map(({ attributes }) => Object.fromEntries(attributes))
  return { calls, sessionID }
})

layer(loopServices(), { excludeTestServices: true })("calls of models", (it) => {
  it.effect("are recorded if the configuration says so, with what they took and without their words", () =>
    Effect.gen(function* () {
      assert.lengthOf((yield* spansOf(false)).calls, 0)
      const { calls, sessionID } = yield* spansOf(true)
      const call = calls.find((attributes) => attributes["gen_ai.usage.input_tokens"] === 120)
      assert.deepInclude(call, { "session.id": sessionID, "gen_ai.request.model": "small" })
      assert.notInclude(JSON.stringify(calls), "secret")
    }),
  )
})
