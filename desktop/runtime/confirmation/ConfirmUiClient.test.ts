import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { stage1Payload } from "@vantelo/contracts/testing/confirmUiDocuments"
import { describe, expect, it } from "vitest"
import { ConfirmUiClient } from "./ConfirmUiClient.ts"

/** A server that gives every request the same answer, or none. */
const serverAnswering = async (status: number, body: string | undefined) => {
  const requests: string[] = []
  const server = createServer((request, response) => {
    requests.push(`${request.method} ${request.url} ${request.headers["content-type"]}`)
    request.resume()
    if (body !== undefined) response.writeHead(status).end(body)
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  const { port } = server.address() as AddressInfo
  return {
    port,
    requests,
    [Symbol.dispose]: () => {
      server.close()
      server.closeAllConnections()
    },
  }
}

type Call = (client: ConfirmUiClient) => Promise<unknown>
const health: Call = (client) => client.health()
const recommendations: Call = (client) => client.recommendations()
const shutdown: Call = (client) => client.shutdown()

const healthy = { status: "ok", service: "confirm_ui", pid: 1, project: "/p", recommendations: true, stage: null }
const invalid = (status: number, message: string) => ({ code: "CONFIRM_UI_INVALID_RESPONSE", status, message })

describe("the client of the confirmation server", () => {
  it.each<[string, number, string, Call, object]>([
    [
      "nothing to recommend",
      404,
      '{"error": "later"}',
      recommendations,
      { name: "DazUrezidRecommendationsPendingError" },
    ],
    [
      "another page",
      404,
      "<html>",
      recommendations,
      invalid(404, "Confirm UI returned invalid JSON: /api/recommendations"),
    ],
    [
      "no such address",
      404,
      '{"error": "none"}',
      health,
      { code: "CONFIRM_UI_HTTP_ERROR", status: 404, message: "none" },
    ],
    [
      "a blank error",
      500,
      '{"error": " "}',
      health,
      invalid(500, "Confirm UI returned an invalid error response: /api/health"),
    ],
    ["an empty success", 200, "", shutdown, invalid(200, "Confirm UI returned invalid JSON: /api/shutdown")],
    [
      "a third stage",
      200,
      JSON.stringify({ ...healthy, stage: 3 }),
      health,
      invalid(200, "Confirm UI returned an invalid success response: /api/health"),
    ],
    [
      "another service",
      200,
      JSON.stringify({ ...healthy, service: "web" }),
      health,
      invalid(200, "Confirm UI returned an invalid success response: /api/health"),
    ],
  ])("tells %s apart", async (_what, status, body, call, failure) => {
    using server = await serverAnswering(status, body)
    await expect(call(new ConfirmUiClient(server.port))).rejects.toMatchObject(failure)
  })

  it("sends answers as JSON, and none that breaks its rules", async () => {
    using server = await serverAnswering(200, '{"status": "ok"}')
    const client = new ConfirmUiClient(server.port)
    await expect(client.confirm({ ...stage1Payload, canvas: "" })).rejects.toThrow("canvas")
    await client.confirm(stage1Payload)
    expect(server.requests).toEqual(["POST /api/confirm application/json"])
  })

  it("waits for no answer longer than its limit", async () => {
    using server = await serverAnswering(200, undefined)
    const failure = { code: "CONFIRM_UI_HTTP_ERROR", message: "Confirm UI request failed: /api/health" }
    await expect(new ConfirmUiClient(server.port, { timeoutMs: 50 }).health()).rejects.toMatchObject(failure)
  })

  it.each([0, 70_000, 1.5])("has no port %d", (port) => {
    expect(() => new ConfirmUiClient(port)).toThrow("Confirm UI port is invalid")
  })
})
