import { setTimeout as pause } from "node:timers/promises"
import { expect, it } from "vitest"
import type { Conversation } from "../../../testing/conversation.ts"
import { openServer } from "../../testing/openServer.ts"

/** A model that answers at once doesn't notice who has left. It hears of that between the pauses, however busy all are. */
const slowly = async ({ prompt }: Conversation) => {
  for (let turn = 0; turn < 20; turn++) await pause(10)
  return `You said ${prompt}`
}

it("after a stop no request reaches the model, whenever it comes", async () => {
  await using engine = await openServer(slowly, { title: slowly })
  const stopAfter = async (delay: number) => {
    const folder = engine.folder()
    const wish = `wish ${delay}.`
    const ask = (request: string, body?: unknown) => engine.ask(folder, request, body)
    const { body: session } = await ask("POST /session")
    const messages = async () => (await ask(`GET /session/${session.id}/message`)).body
    await ask(`POST /session/${session.id}/prompt_async`, { parts: [{ type: "text", text: wish }] })
    await pause(delay)
    await ask(`POST /session/${session.id}/abort`)
    const asked = () => engine.model.requests.filter(({ prompt }) => prompt === wish)
    const before = asked().length
    await expect.poll(async () => (await messages())[1]?.info.time.completed, { timeout: 20_000 }).toBeDefined()
    await pause(300)
    // One can be under way, and finds that nobody waits for it.
    const later = await Promise.all(
      asked()
        .slice(before)
        .map(({ outcome }) => outcome),
    )
    return later.filter((outcome) => outcome === "answered")
  }
  const delays = Array.from({ length: 24 }, (_, index) => index * 8)
  expect(await Promise.all(delays.map(stopAfter))).toEqual(delays.map(() => []))
})
