/*
 * Runs whole conversations against a scripted model and checks when a summary is written, what the
 * next request still holds and how refusals end. Each test opens an agent with a script, sends its
 * prompts one after another and waits for each answer. Afterwards it reads the requests that the
 * model got, in their order, and the events that were heard. Summaries are answered apart from the
 * scripts, so a script only decides on ordinary turns.
 */
import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import type { Assistant, User } from "../../session/record/Message.ts"
import type { FilePart } from "../../session/record/FilePart.ts"
import { asks, call, contextOverflow, refuse, returned, type Script, usage } from "../../testing/answers.ts"
import type { Conversation } from "../../testing/conversation.ts"
import { loopServices, openAgent, saying, textOf, toolOf } from "../testing/agentMachine.ts"

const spoken = ({ messages }: Conversation) => messages.map(({ text }) => text)

/** Fills the context wherever the user says "much". */
const echo: Script = ({ prompt }) => {
  // The continuation after a summary begins with this word. The answer reports no usage, so it
  // doesn't fill the context again and the conversation can end here.
  if (prompt.startsWith("Continue")) return "Nothing is left."
  // The usage is only reported: the texts stay a few words long, yet 95,000 input tokens make the
  // loop ask for a summary.
  return [`Answer to ${prompt}`, ...(prompt.includes("much") ? [usage({ input: 95_000 })] : [])]
}

const pixel = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
)

/** A picture may be followed by anything. */
const picture = (size: number): Omit<FilePart, "id" | "sessionID" | "messageID"> => ({
  type: "file",
  mime: "image/png",
  filename: "big.png",
  url: `data:image/png;base64,${Buffer.concat([pixel, Buffer.alloc(size)]).toString("base64")}`,
})

const weather = toolOf("weather", () => Effect.succeed(saying("sunny")))

/** Says that it was cut to length already. */
const report = toolOf("report", () =>
  Effect.succeed({ ...saying("word ".repeat(60_000)), metadata: { truncated: false } }),
)

// Test services stay out so that the real clock runs. With a test clock, the sleep in the last
// test would wait for somebody to move the time on.
layer(loopServices([weather, report]), { excludeTestServices: true })("a conversation that grows too long", (it) => {
  it.effect("goes on with a summary and its latest turns, and each summary builds on the one before", () =>
    Effect.gen(function* () {
      const { model, ask, heard } = yield* openAgent(echo)
      yield* ask("Wish 1")
      yield* ask("Wish 2")
      const answer = yield* ask("Wish 3: much")
      // The loop goes on by itself after the summary, so the prompt ends with the answer to the
      // continuation, not with "Answer to Wish 3: much".
      assert.strictEqual(textOf(answer), "Nothing is left.")
      const [summary, next] = model.requests.slice(-2)
      // The last message is the instruction to summarise, hence the slice. Only the first turn is
      // summarised, as the latest two stay in their own words.
      assert.deepStrictEqual(spoken(summary!).slice(0, -1), ["Wish 1", "Answer to Wish 1"])
      const tail = ["Wish 2", "Answer to Wish 2", "Wish 3: much", "Answer to Wish 3: much"]
      assert.deepStrictEqual(spoken(next!).slice(0, -1), ["What did we do so far?", "## Goal\n- Wish 1", ...tail])
      assert.match(next!.prompt, /^Continue if you have next steps/)

      yield* ask("Wish 4: much")
      // The last two requests are again the summary and the continuation. The earlier summary
      // comes inside the instruction, not as a message of the conversation.
      const [second] = model.requests.slice(-2)
      assert.include(second!.prompt, "<previous-summary>\n## Goal\n- Wish 1\n</previous-summary>")
      assert.lengthOf(heard("session.compacted"), 2)
      assert.lengthOf(heard("session.error"), 0)
    }),
  )

  it.effect("goes on after a text that no summary can make short enough", () =>
    Effect.gen(function* () {
      const { ask } = yield* openAgent(echo, { server: { context: 50_000 } })
      yield* ask("Wish 1")
      // These are 60,000 times five characters, 300,000 in one prompt. A summary can shorten what
      // came before it, but the prompt's own text comes again whole.
      const refused = yield* ask("word ".repeat(60_000))
      assert.nestedPropertyVal(refused, "info.error.name", "ContextOverflowError")
      assert.strictEqual(textOf(yield* ask("Wish 2")), "Answer to Wish 2")
    }),
  )

  it.effect("keeps the conditions of the prompt that is being answered", () =>
    Effect.gen(function* () {
      const { model, ask, messages } = yield* openAgent(echo)
      yield* ask("Wish 1")
      yield* ask("Much and much", { system: "Rhyme!", tools: { weather: false } })
      yield* ask("So much", { system: "Rhyme!", tools: { weather: false } })
      assert.deepStrictEqual(model.requests.at(-1)!.tools, ["report"])
      assert.include(model.requests.at(-1)!.system, "Rhyme!")
      // The last message is the answer, so the one before it is the user message that
      // `continuation` made, with the tools and the system text of "So much".
      assert.deepInclude((yield* messages).at(-2)!.info as User, { system: "Rhyme!", tools: { weather: false } })
    }),
  )

  it.effect("is told again without its pictures when the provider refuses it, and nobody hears of an error", () =>
    Effect.gen(function* () {
      const { model, ask, heard } = yield* openAgent(echo, {
        model: { attachment: true, modalities: { input: ["text", "image"], output: ["text"] } },
        server: { context: 20_000 },
      })
      yield* ask("Wish 1")
      // With 200,000 bytes after the pixel, the picture is more than 266,000 characters of base64,
      // far beyond what the server takes.
      const parts = [{ type: "text", text: "Look at this" }, picture(200_000)] as const
      assert.strictEqual(textOf(yield* ask("", { parts })), "Answer to Look at this\n[Attached image/png: big.png]")
      assert.deepStrictEqual(
        model.requests.map(({ purpose }) => purpose),
        ["turn", "turn", "compaction", "turn"],
      )
      // Zero bytes become a long row of "A" in base64, so a text that still carried the picture's
      // data would show it.
      assert.notInclude(spoken(model.requests.at(-1)!).join(), "AAAA")
      assert.lengthOf(heard("session.error"), 0)
    }),
  )

  it.effect("is given up when a summary doesn't help, until the user says something else", () =>
    Effect.gen(function* () {
      const { model, ask, heard } = yield* openAgent([
        [asks("impossible"), contextOverflow()],
        [() => true, "Fine"],
      ])
      yield* ask("Wish 1")
      const answer = yield* ask("The impossible")
      assert.strictEqual((answer.info as Assistant).error?.name, "ContextOverflowError")
      assert.lengthOf(heard("session.error"), 1)
      // The four are "Wish 1", the refused prompt, the summary and the same prompt refused again.
      // That summary followed a refusal and nothing was answered since, so `prospects` allows no
      // other.
      assert.lengthOf(model.requests, 4)
      assert.strictEqual(textOf(yield* ask("Something else")), "Fine")
    }),
  )

  it.effect("ends with the overflow when a tool gives again what doesn't fit, after two summaries", () =>
    Effect.gen(function* () {
      // Whenever a request holds no result of a tool, the model calls `report`. Once a summary has
      // taken the result's place, the same 300,000 characters are fetched again.
      const { model, ask } = yield* openAgent(({ results }) => (results.length > 0 ? "Read it" : call("report")), {
        server: { context: 20_000 },
      })
      const answer = yield* ask("Read the report")
      assert.strictEqual((answer.info as Assistant).error?.name, "ContextOverflowError")
      assert.lengthOf(
        model.requests.filter(({ purpose }) => purpose === "compaction"),
        2,
      )
    }),
  )

  it.effect("isn't summarised for ever by a model whose answers alone fill its context", () =>
    Effect.gen(function* () {
      // Counting the results gives three calls, with steps 0, 1 and 2, before "Done".
      const { model, ask } = yield* openAgent(
        ({ results }) => (results.length < 3 ? call("weather", { step: results.length }) : "Done"),
        { model: { limit: { context: 100_000, input: 5000, output: 8000 } } },
      )
      assert.strictEqual(textOf(yield* ask("Wish 1")), "Done")
      yield* ask("Wish 2")
      // When every answer since the last summary was full, `prospects` sets `whenFull` to false,
      // and the loop goes on without another one.
      assert.lengthOf(
        model.requests.filter(({ purpose }) => purpose === "compaction"),
        1,
      )
    }),
  )

  it.effect("stops when the summary fails, and the next prompt is answered", () =>
    Effect.gen(function* () {
      // The server's function reads this at each request for a summary, so setting it to false
      // later lets the next one succeed.
      let isBroken = true
      const { model, ask, heard } = yield* openAgent(echo, {
        server: { summary: () => (isBroken ? refuse(401) : "Summary") },
      })
      yield* ask("Wish 1")
      const failed = yield* ask("Wish 2: much")
      assert.strictEqual((failed.info as Assistant).error?.name, "APIError")
      assert.lengthOf(heard("session.error"), 1)
      isBroken = false
      assert.strictEqual(textOf(yield* ask("Wish 3")), "Answer to Wish 3")
      // A summary with an error doesn't count as one, so a new one is written before "Wish 3" is
      // answered.
      assert.include(spoken(model.requests.at(-1)!), "Summary")
    }),
  )

  it.effect("says nothing of itself when automatic summaries are off", () =>
    Effect.gen(function* () {
      const { model, ask } = yield* openAgent(
        [
          [asks("impossible"), contextOverflow()],
          [() => true, echo],
        ],
        { config: { compaction: { auto: false } } },
      )
      yield* ask("Wish 1")
      yield* ask("Much")
      const answer = yield* ask("The impossible")
      assert.deepInclude(answer.info, { finish: "error" })
      assert.isTrue(model.requests.every(({ purpose }) => purpose === "turn"))
    }),
  )

  it.effect("forgets old outputs of tools if the user wants that", () =>
    Effect.gen(function* () {
      // The order of the rules matters: the prompt is still "Read the report" once the tool has
      // returned, so the rule for its result must come first, or the tool would be called again.
      const { model, ask, heard } = yield* openAgent(
        [
          [returned("report"), "Read it"],
          [asks("report"), call("report")],
          [() => true, "Fine"],
        ],
        { config: { compaction: { prune: true, auto: false } } },
      )
      yield* ask("Read the report")
      yield* ask("Wish 2")
      yield* ask("Wish 3")
      // Outputs are cleared apart from the answer, so the test waits for the event of a part that
      // carries the time of its clearing.
      while (!heard().some(({ data }) => data.part?.state?.time?.compacted)) yield* Effect.sleep(5)
      yield* ask("Wish 4")
      // The first request was sent before the tool ran and has no output. The second carries the
      // whole report, and the last one the note in its place.
      const outputs = model.requests.map(({ messages }) => messages.flatMap(({ results }) => results)[0]?.output)
      assert.isAbove(outputs[1]!.length, 100_000)
      assert.strictEqual(outputs.at(-1), "[Old tool result content cleared]")
    }),
  )
})
