import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { experimental_streamTextLowMemory } from "ai"
import { Effect, Stream } from "effect"
import { assert, it } from "vitest"
import { silence } from "../testing/answers.ts"
import * as ScriptedModel from "../testing/ScriptedModel.ts"
import { answerEvents } from "./answerEvents.ts"

it("tells each piece at once, and hangs up as soon as nobody reads on", async () => {
  await using model = await ScriptedModel.open(() => ["Once upon a time", silence()])
  const { fullStream } = experimental_streamTextLowMemory({
    model: createOpenAICompatible({ name: "tests", baseURL: model.baseURL })("scripted"),
    prompt: "Tell me a story",
  })
  const heard = answerEvents(fullStream, (cause) => new Error("The answer broke off", { cause })).pipe(
    Stream.filter((event) => event.type === "text-delta"),
    Stream.map(({ text }) => text),
    Stream.take(2),
    Stream.mkString,
  )
  assert.strictEqual(await Effect.runPromise(heard), "Once upon a time")
  assert.strictEqual(await (await model.received()).outcome, "abandoned")
})
