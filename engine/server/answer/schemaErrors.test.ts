import { expect, it } from "vitest"
import { openServer } from "../testing/openServer.ts"

it("a long reason for a refusal breaks off, and says how much is missing", async () => {
  await using engine = await openServer()
  const folder = engine.folder()
  const env = { ["x".repeat(3000)]: 5 }
  const older = await engine.ask(folder, "POST /pty", { env })
  const newer = await engine.ask(folder, "POST /api/pty", { env })
  expect(older.body.data.message).toMatch(/^[^]{1024}… \(\d{4} more chars\)$/)
  expect(newer.body.message).toMatch(/^[^]{1024}\.\.\. \(\d{4} more chars\)$/)
})
