/** People may have several engines open on the same conversations, such as a window and a terminal. */
import { setTimeout as pause } from "node:timers/promises"
import { expect, it, onTestFinished } from "vitest"
import { always, asks, silence } from "../testing/answers.ts"
import type { Conversation } from "../testing/conversation.ts"
import { openSharedData } from "./testing/sharedData.ts"

type Shared = Awaited<ReturnType<typeof openSharedData>>
type Engine = Awaited<ReturnType<Shared["start"]>>

/** How each generation of routes begins a session, says something in it, and stops. */
const generations = {
  first: {
    create: (engine: Engine) => engine.ask("POST /session", {}),
    say: async (engine: Engine, id: string, text: string) => {
      await engine.ask(`POST /session/${id}/prompt_async`, { parts: [{ type: "text", text }] })
      const said = async () => JSON.stringify((await engine.ask(`GET /session/${id}/message`)).body)
      await expect.poll(said, { timeout: 20_000 }).toContain(text)
    },
    stop: (engine: Engine, id: string) => engine.ask(`POST /session/${id}/abort`),
  },
  next: {
    create: async (engine: Engine) => {
      const { body } = await engine.ask("POST /api/session", {})
      return { body: body.data }
    },
    say: (engine: Engine, id: string, text: string) =>
      engine.ask(`POST /api/session/${id}/prompt`, { prompt: { text } }),
    stop: (engine: Engine, id: string) => engine.ask(`POST /api/session/${id}/interrupt`),
  },
}

it("a stop ends the work on a session in every engine, and what is said next is answered", async () => {
  const shared = await openSharedData([
    [asks("long"), ["Once upon", silence()]],
    [always, "Here I am."],
  ])
  // A test that is over its time leaves engines behind otherwise.
  onTestFinished(() => shared[Symbol.asyncDispose]())
  const engines = await Promise.all([shared.start(), shared.start()])
  const [works, waits] = engines
  for (const [name, { create, say, stop }] of Object.entries(generations))
    for (const asked of engines) {
      const { id } = (await create(works)).body
      const mark = `${name} ${engines.indexOf(asked)}`
      const isAsked =
        (words: string) =>
        ({ purpose, prompt }: Conversation) =>
          purpose === "turn" && prompt === `${words}, ${mark}`
      await say(works, id, `A long story, ${mark}`)
      const story = await shared.model.received(isAsked("A long story"))
      await say(waits, id, `Or a poem, ${mark}`)
      await pause(500)
      await stop(asked, id)
      expect(await Promise.race([story.outcome, pause(200, "goes on")]), mark).toBe("abandoned")
      await pause(500)
      expect(shared.model.requests.some(isAsked("Or a poem")), mark).toBe(false)
      await say(asked, id, `Still there, ${mark}`)
      await shared.model.received(isAsked("Still there"))
    }
}, 120_000)
