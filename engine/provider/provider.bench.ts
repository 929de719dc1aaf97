import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { streamText, wrapLanguageModel } from "ai"
import { Effect, Stream } from "effect"
import { type Benchmark, medianTime } from "../../bench/Benchmark.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { adapterState, toLLMEvents } from "../llm/toLLMEvents.ts"
import * as ScriptedModel from "../testing/ScriptedModel.ts"
import * as Provider from "./Provider.ts"
import { endpointOf, providerMachine } from "./testing/providerMachine.ts"
import * as ProviderTransform from "./transform/ProviderTransform.ts"

/** Of the length of a page, in the pieces in which models send it. */
const answer = Array.from({ length: 1500 }, (_, place) => `word ${place} `)

/** A conversation that has gone on for a while. */
const messages = Array.from({ length: 60 }, (_, place) => ({
  role: place % 2 === 0 ? ("user" as const) : ("assistant" as const),
  content: `Message ${place}. ${"Some more words. ".repeat(50)}`,
}))

const prompt = [...messages, { role: "user" as const, content: "Go on." }]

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
  const { fullStream } = streamText({
    model: prepared,
    messages: prompt,
    providerOptions: ProviderTransform.providerOptions(model, options) as {},
  })
  const state = adapterState()
  return yield* Stream.fromAsyncIterable(
    fullStream,
    (error) => new Error("The answer broke off", { cause: error }),
  ).pipe(
    Stream.mapEffect((part) => toLLMEvents(state, part)),
    Stream.flattenIterable,
    Stream.runFold(
      () => 0,
      (length, event) => (event.type === "text-delta" ? length + event.text.length : length),
    ),
  )
})

const median = (times: ReadonlyArray<number>) => times.toSorted((one, other) => one - other)[times.length >> 1] ?? 0

type Ways = Readonly<Record<"yardstick" | "cost", () => Promise<number>>>

/** In turns: a machine that gets busy slows both. */
const timesOf = async ({ yardstick, cost }: Ways) => {
  const complete = answer.join("").length
  const time = (way: Ways["cost"]) =>
    medianTime(1, async () => {
      if ((await way()) !== complete) throw new Error("The answer isn't complete")
    })
  const times = { yardstick: Array.of<number>(), cost: Array.of<number>() }
  for (let run = 0; run < 25; run++) {
    times.yardstick.push(await time(yardstick))
    times.cost.push(await time(cost))
  }
  return { yardstick: median(times.yardstick), cost: median(times.cost) }
}

const measure = () =>
  Effect.gen(function* () {
    const server = yield* Effect.acquireRelease(
      Effect.promise(() => ScriptedModel.open(() => answer)),
      ({ close }) => Effect.promise(close),
    )
    const { run } = yield* providerMachine({ config: endpointOf(server.baseURL) })
    const turn = Effect.runPromiseWith(yield* Effect.context<never>())
    return yield* Effect.promise(() =>
      timesOf({ yardstick: () => throughSDK(server.baseURL), cost: () => turn(run(throughEngine)) }),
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
