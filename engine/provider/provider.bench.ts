import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { experimental_streamTextLowMemory, streamText, wrapLanguageModel } from "ai"
import { Effect, Stream } from "effect"
import { fork } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import type { Benchmark } from "../../bench/Benchmark.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { answerEvents } from "../llm/answerEvents.ts"
import * as Provider from "./Provider.ts"
import { endpointOf, providerMachine } from "./testing/providerMachine.ts"
import * as ProviderTransform from "./transform/ProviderTransform.ts"

/** The scripted model repeats it, in pieces of twelve letters. */
const question = "twelve signs".repeat(1500)

/** A conversation that has gone on for a while. */
const messages = Array.from({ length: 60 }, (_, place) => ({
  role: place % 2 === 0 ? ("user" as const) : ("assistant" as const),
  content: `Message ${place}. ${"Some more words. ".repeat(50)}`,
}))

const prompt = [...messages, { role: "user" as const, content: question }]

const throughSDK = async (baseURL: string) => {
  const model = createOpenAICompatible({ name: "acme", baseURL, apiKey: "k", includeUsage: true }).languageModel(
    "small",
  )
  let length = 0
  for await (const part of streamText({ model, messages: prompt }).fullStream)
    if (part.type === "text-delta") length += part.text.length
  return length
}

/** The way of an agent's turn: the model by its name, the messages prepared for it, its answer as events. */
const throughEngine = Effect.gen(function* () {
  const model = yield* Provider.use.getModel("acme", "small")
  const language = yield* Provider.use.getLanguage(model)
  const options = ProviderTransform.options({ model, sessionID: "ses_1", providerOptions: {} })
  const prepared = wrapLanguageModel({
    model: language,
    middleware: {
      specificationVersion: "v4",
      transformParams: async ({ params }) => ({
        ...params,
        prompt: ProviderTransform.message(params.prompt, model, options),
      }),
    },
  })
  const { fullStream } = experimental_streamTextLowMemory({
    model: prepared,
    messages: prompt,
    providerOptions: ProviderTransform.providerOptions(model, options) as {},
  })
  return yield* answerEvents(fullStream, (cause) => new Error("The answer broke off", { cause })).pipe(
    Stream.runFold(
      () => 0,
      (length, event) => (event.type === "text-delta" ? length + event.text.length : length),
    ),
  )
})

type Ways = Readonly<Record<"yardstick" | "cost", () => Promise<number>>>

/** What this process itself has to do for an answer, in milliseconds: others on the machine change the clock, not this. */
const workFor = async (way: Ways["cost"]) => {
  const before = process.threadCpuUsage()
  const length = await way()
  const { user, system } = process.threadCpuUsage(before)
  if (length < question.length) throw new Error("The answer isn't complete")
  return (user + system) / 1000
}

const lowerQuartile = (times: ReadonlyArray<number>) =>
  times.toSorted((one, other) => one - other)[times.length >> 2] ?? 0

/** In turns: a machine that gets busy slows both. */
const timesOf = async ({ yardstick, cost }: Ways) => {
  const times = { yardstick: Array.of<number>(), cost: Array.of<number>() }
  for (let run = 0; run < 60; run++) {
    times.yardstick.push(await workFor(yardstick))
    times.cost.push(await workFor(cost))
  }
  // Both grow faster for dozens of answers.
  return { yardstick: lowerQuartile(times.yardstick.slice(20)), cost: lowerQuartile(times.cost.slice(20)) }
}

/** The model is a process of its own, so that its work doesn't count on either side. */
const scriptedModel = Effect.acquireRelease(
  Effect.sync(() => fork(join(import.meta.dirname, "../testing/serveScriptedModel.ts"), { stdio: "ignore" })),
  (server) => Effect.sync(() => server.disconnect()),
)

const measure = () =>
  Effect.gen(function* () {
    const server = yield* scriptedModel
    const [{ baseURL }] = (yield* Effect.promise(() => once(server, "message"))) as [{ readonly baseURL: string }]
    const { run } = yield* providerMachine({ config: endpointOf(baseURL) })
    const turn = Effect.runPromiseWith(yield* Effect.context<never>())
    return yield* Effect.promise(() =>
      timesOf({ yardstick: () => throughSDK(baseURL), cost: () => turn(run(throughEngine)) }),
    )
  }).pipe(Effect.scoped, Effect.provide(LayerNode.compile(FSUtil.node)), Effect.runPromise)

export const benchmarks: ReadonlyArray<Benchmark> = [
  {
    name: "one streamed answer through the engine's model layer",
    yardstick: "the same through the bare model SDK",
    limit: 1.05,
    measure,
  },
]
