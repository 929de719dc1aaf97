import { fork } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { streamText } from "ai"
import { Effect, Layer, Stream } from "effect"
import { type Benchmark, medianTime } from "../../../bench/Benchmark.ts"
import * as Auth from "../Auth.ts"
import * as RequestExecutor from "../http/RequestExecutor.ts"
import * as LLM from "../LLM.ts"
import * as OpenAIChat from "../protocols/OpenAIChat.ts"
import * as LLMClient from "./LLMClient.ts"

/** The scripted model repeats it, in pieces of twelve letters. */
const prompt = "twelve signs".repeat(3000)

const layer = Layer.provide(LLMClient.layer, RequestExecutor.fetchLayer)

const measure = async () => {
  const server = fork(join(import.meta.dirname, "../../testing/serveScriptedModel.ts"), { stdio: "ignore" })
  try {
    const [{ baseURL }] = (await once(server, "message")) as [{ readonly baseURL: string }]
    const sdk = createOpenAICompatible({ name: "bench", baseURL })("scripted")
    const askSdk = async () => {
      for await (const part of streamText({ model: sdk, prompt }).fullStream) void part
    }
    const model = OpenAIChat.route.with({ auth: Auth.none, endpoint: { baseURL } }).model({ id: "scripted" })
    const ask = () =>
      Effect.runPromise(Effect.provide(Stream.runDrain(LLM.stream(LLM.request({ model, prompt }))), layer))
    // Both grow faster for dozens of answers.
    await medianTime(30, askSdk)
    await medianTime(30, ask)
    return { cost: await medianTime(15, ask), yardstick: await medianTime(15, askSdk) }
  } finally {
    server.disconnect()
  }
}

export const benchmarks: ReadonlyArray<Benchmark> = [
  { name: "an answer in 3000 pieces through the engine's own client", yardstick: "the model SDK", limit: 1, measure },
]
