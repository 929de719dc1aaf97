/*
 * Times an engine's start, the first words of an answer and an answer with many listeners, each
 * against a yardstick. A benchmark first does its work once without counting it, then hands two
 * functions to `compare`, which runs them in turn and gives the median of each. The two about
 * answers share one session over all their runs, so each question has to be over before the next
 * begins. Their engine is disposed of when the measurement ends, whether it succeeds or not.
 */
import { fork } from "node:child_process"
import { once } from "node:events"
import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { type Benchmark, medianTime } from "../../bench/Benchmark.ts"
import { openServer } from "./testing/openServer.ts"

/**
 * From "word 0 " to "word 199 ", one piece each, so that the answer comes as a stream of many
 * small parts.
 */
const words = Array.from({ length: 200 }, (_, index) => `word ${index} `)

const openAgent = async () => {
  // The condition holds for any request, so each question gets the same words.
  const engine = await openServer([[() => true, words]])
  const client = engine.clientIn(engine.folder())
  const { data } = await client.session.create({}, { throwOnError: true })
  const sessionID = data!.id

  /** Asks once, and has that many clients follow the answer up to an event. */
  const ask = async (followers: number, last: string) => {
    const streams = await Promise.all(
      Array.from({ length: followers }, async () => (await client.event.subscribe({}, { maxAttempts: 1 })).stream),
    )
    // The first event shows that a subscription is live. Asking before that could let a client
    // miss the event it waits for, and the clock would also count the connecting.
    await Promise.all(streams.map((stream) => stream.next()))
    const start = performance.now()
    await client.session.promptAsync({ sessionID, parts: [{ type: "text", text: "Hello" }] })
    // All streams are read at the same time, and the clock stops when the slowest client has seen
    // the event. Leaving the loop also ends that stream.
    const heard = streams.map(async (stream) => {
      for await (const event of stream) if ((event as { readonly type: string }).type === last) break
    })
    await Promise.all(heard)
    const time = performance.now() - start
    // After the clock has been read, so it costs nothing. When `last` is the first delta, the
    // answer is still under way and would otherwise run into the next question of the same
    // session.
    await client.session.abort({ sessionID })
    return time
  }
  return { engine, ask }
}

/**
 * Sorts a copy. Of 9 times it takes index 4, the one in the middle; an even number gives the upper
 * of the two middle ones, and no times give 0.
 */
const median = (times: ReadonlyArray<number>) => times.toSorted((one, other) => one - other)[times.length >> 1] ?? 0

/** Takes turns, so that a machine that is busy for a while doesn't favour one of them. Each tells its own time. */
const compare = async (runs: number, cost: () => Promise<number>, yardstick: () => Promise<number>) => {
  const times: ReadonlyArray<Array<number>> = [[], []]
  for (let run = 0; run < runs; run++) {
    times[0]!.push(await cost())
    times[1]!.push(await yardstick())
  }
  return { cost: median(times[0]!), yardstick: median(times[1]!) }
}

/**
 * Once per call, because `compare` does the repeating and takes the median itself.
 */
const timed = (work: () => Promise<unknown>) => () => medianTime(1, work)

/** The first tokens of a model, without an engine between. */
const askModel = (baseURL: string) => async () => {
  const body = { model: "small", stream: true, tools: [{}], messages: [{ role: "user", content: "Hello" }] }
  const response = await fetch(`${baseURL}/chat/completions`, { method: "POST", body: JSON.stringify(body) })
  const reader = response.body!.getReader()
  // One read is enough for the beginning. Cancelling drops the rest, so the time doesn't include
  // the whole answer.
  await reader.read()
  await reader.cancel()
}

/** Until the process says that it listens. */
const startProcess = (script: string, env: NodeJS.ProcessEnv) => async () => {
  // An empty `execArgv` keeps the flags of this process from the child. `fork` also opens the
  // channel that `process.send` in the script needs.
  const child = fork(script, [], { env: { ...process.env, ...env }, execArgv: [] })
  // Listened for before the kill, so the exit can't slip by. Waiting for it keeps a dying process
  // from slowing the next run.
  const exited = once(child, "exit")
  await once(child, "message")
  child.kill("SIGKILL")
  await exited
}

/**
 * The message goes out only after the awaits in `create` are done. The interval keeps the process
 * alive until it is killed.
 */
const listening = (create: string) => `${create}; process.send("listening"); setInterval(() => {}, 1000)\n`

export const benchmarks: ReadonlyArray<Benchmark> = [
  {
    name: "an engine from its start until it listens",
    yardstick: "a bare HTTP server in a process of its own",
    limit: 10,
    async measure() {
      const { buildEngine } = await import("../../scripts/pages.ts")
      await buildEngine()
      const folder = mkdtempSync(join(tmpdir(), "engine-bench-"))
      // All four kinds of folder lead to the temporary one, so a run doesn't touch the data of
      // whoever starts it.
      const home = Object.fromEntries(["DATA", "CONFIG", "CACHE", "STATE"].map((kind) => [`XDG_${kind}_HOME`, folder]))
      const env = { ...home, NODE_COMPILE_CACHE: join(folder, "compiled") }
      const scripts = {
        "engine.mjs": `const { Server } = await import(process.env.VANTELO_ENGINE); await Server.listen({ hostname: "127.0.0.1", port: 0 })`,
        "bare.mjs": `import { createServer } from "node:http"; await new Promise((done) => createServer().listen(0, "127.0.0.1", done))`,
      }
      for (const [name, text] of Object.entries(scripts)) writeFileSync(join(folder, name), listening(text))
      try {
        const start = startProcess(join(folder, "engine.mjs"), env)
        // Fills the compile cache and the data folder, so that the nine counted starts all find
        // them filled.
        await start()
        return await compare(9, timed(start), timed(startProcess(join(folder, "bare.mjs"), env)))
      } finally {
        rmSync(folder, { recursive: true, force: true })
      }
    },
  },
  {
    name: "from a prompt to the first words of its answer",
    yardstick: "asking the model without an engine",
    limit: 100,
    async measure() {
      const { engine, ask } = await openAgent()
      await using _ = engine
      // What an engine does only for its first question stays out of the times.
      await ask(1, "message.part.delta")
      return await compare(15, () => ask(1, "message.part.delta"), timed(askModel(engine.model.baseURL)))
    },
  },
  {
    name: "an answer of 200 words for 50 clients at once",
    yardstick: "the same for one client",
    limit: 8,
    async measure() {
      const { engine, ask } = await openAgent()
      await using _ = engine
      await ask(1, "session.idle")
      return await compare(
        9,
        () => ask(50, "session.idle"),
        () => ask(1, "session.idle"),
      )
    },
  },
]
