import { expect, it } from "vitest"
import { openServer } from "../../testing/openServer.ts"

it("clients move a session to another folder of its project, and learn why they can't", async () => {
  await using engine = await openServer()
  const [from, to] = [engine.folder(), engine.folder()]
  const { body: session } = await engine.ask(from, "POST /session", {})
  const move = async (sessionID: string) => {
    const body = { sessionID, destination: { directory: to } }
    const answer = await engine.ask(from, "POST /experimental/control-plane/move-session", body)
    return [answer.status, answer.body]
  }
  expect((await move(session.id))[0]).toBe(204)
  expect((await engine.ask(to, `GET /session/${session.id}`)).body.directory).toBe(to)
  const data = { message: "Session not found: ses_gone" }
  expect(await move("ses_gone")).toEqual([400, { name: "MoveSessionError", data }])
})
