import { expect, it } from "vitest"
import { openServer } from "../testing/openServer.ts"
import { SYNC_FENCE_HEADER } from "./fence.ts"

it("an engine that serves a workspace says how far each change took the sessions", async () => {
  await using engine = await openServer([], { environment: { TESSARET_WORKSPACE_ID: "wrk_one" } })
  const folder = engine.folder()
  const fenceOf = async (request: string, body?: unknown) => {
    const { headers, body: answer } = await engine.ask(folder, request, body)
    return { fence: JSON.parse(headers.get(SYNC_FENCE_HEADER) ?? "null") as unknown, answer }
  }
  const { fence, answer: session } = await fenceOf("POST /session?workspace=wrk_other")
  expect(fence).toEqual({ [session.id]: expect.any(Number) })
  await fenceOf("POST /session")
  const { [session.id as string]: first } = fence as Record<string, number>
  const renamed = await fenceOf(`PATCH /session/${session.id}`, { title: "Deck" })
  expect(renamed.fence).toEqual({ [session.id]: first! + 1 })
  expect((await fenceOf(`GET /session/${session.id}`)).fence).toBeNull()
  expect((await fenceOf("POST /session/ses_missing/abort")).fence).toBeNull()
})
