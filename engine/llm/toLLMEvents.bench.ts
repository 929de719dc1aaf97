import { fork } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { streamText } from "ai"
import { Effect } from "effect"
import { type Benchmark, medianTime } from "../../bench/Benchmark.ts"
import { adapterState, toLLMEvents } from "./toLLMEvents.ts"

/** The scripted model repeats it, in pieces of twelve letters. */
const prompt = "twelve signs".repeat(3000)

const measure = async () => {
  const server = fork(join(import.meta.dirname, "../testing/serveScriptedModel.ts"), { stdio: "ignore" })
  try {
    const [{ baseURL }] = (await once(server, "message")) as [{ readonly baseURL: string }]
    const model = createOpenAICompatible({ name: "bench", baseURL })("scripted")
    const read = async () => {
      for await (const part of streamText({ model, prompt }).fullStream) void part
    }
    const convert = async () => {
      const state = adapterState()
      for await (const part of streamText({ model, prompt }).fullStream) Effect.runSync(toLLMEvents(state, part))
    }
    // The SDK grows faster for dozens of answers.
    await medianTime(30, read)
    return { cost: await medianTime(15, convert), yardstick: await medianTime(15, read) }
  } finally {
    server.disconnect()
  }
}

export const benchmarks: ReadonlyArray<Benchmark> = [
  { name: "an answer in 3000 pieces as events", yardstick: "reading it from the model SDK", limit: 1.5, measure },
]
