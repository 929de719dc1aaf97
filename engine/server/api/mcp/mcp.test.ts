import { fileURLToPath } from "node:url"
import { expect, it } from "vitest"
import { openServer } from "../../testing/openServer.ts"

const odd = fileURLToPath(import.meta.resolve("../../../mcp/testing/oddServer.ts"))

it("a client adds servers, switches them, and hears what they can't do", async () => {
  await using engine = await openServer()
  const mcp = { set: { type: "local", command: [process.execPath, odd], enabled: false } }
  const directory = engine.folder({ "tessaret.json": JSON.stringify({ mcp }) })
  const ask = (request: string, body?: unknown) => engine.ask(directory, request, body)

  expect((await ask("GET /mcp")).body).toEqual({ set: { status: "disabled" } })
  const added = await ask("POST /mcp", {
    name: "a/b",
    config: { type: "local", command: [process.execPath, odd, "fails"] },
  })
  expect(added.body).toEqual({ set: { status: "disabled" }, "a/b": { status: "failed", error: "Connection closed" } })
  expect((await ask("POST /mcp", { name: "c", config: { type: "local" } })).status).toBe(400)

  expect((await ask("POST /mcp/set/connect")).body).toBe(true)
  expect((await ask("GET /mcp")).body).toMatchObject({ set: { status: "connected" } })
  expect((await ask("GET /experimental/resource")).body).toEqual({})
  expect((await ask("POST /mcp/a%2Fb/connect")).body).toBe(true)
  expect((await ask("POST /mcp/set/disconnect")).body).toBe(true)
  expect((await ask("GET /mcp")).body).toMatchObject({ set: { status: "disabled" } })

  const refusal = { status: 400, body: { error: "MCP server set does not support OAuth" } }
  expect(await ask("POST /mcp/set/auth")).toMatchObject(refusal)
  expect(await ask("POST /mcp/set/auth/authenticate")).toMatchObject(refusal)
  expect((await ask("DELETE /mcp/set/auth")).body).toEqual({ success: true })
  const requests = ["POST /mcp/no/auth", "DELETE /mcp/no/auth", "POST /mcp/no/connect", "POST /mcp/no/disconnect"]
  for (const request of requests) {
    const { status, body } = await ask(request)
    expect([status, JSON.stringify(body)]).toEqual([404, expect.stringContaining("MCP server not found: no")])
  }
  expect((await ask("POST /mcp/no/auth/callback", { code: "c" })).status).toBe(404)
  expect((await ask("POST /mcp/set/auth/callback", { code: "c" })).status).toBe(500)
})
