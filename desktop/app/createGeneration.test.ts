import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { expect, it, vi } from "vitest"
import { SqliteWorkflowPersistence } from "../lifecycle/workflow/SqliteWorkflowPersistence.ts"
import { exampleRun } from "../lifecycle/workflow/testing/exampleRun.ts"
import { temporaryStorage } from "../storage/testing/temporaryStorage.ts"
import { createGeneration } from "./createGeneration.ts"

/** An engine that knows one thing only: how to stop a session. Questions of how it stands change nothing. */
const serveAborts = async (asked: string[]) => {
  const server = createServer((request, response) => {
    if (request.method !== "GET") asked.push(`${request.method} ${request.url}`)
    response.setHeader("content-type", "application/json").end("true")
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const close = () => void server.close().closeAllConnections()
  return { connection: { url, username: "tessaret", password: "secret" }, [Symbol.dispose]: close }
}

it.each([
  ["that the agent edits", "calibration-local", true],
  ["that the agent edits, when the engine is gone", "deck-calibration", false],
  ["whose run waits for another attempt", "quick-generation", true],
])("nothing goes on for a project %s, once it is to go", async (_what, routeId, isThere) => {
  using storage = temporaryStorage()
  const asked: string[] = []
  using engine = await serveAborts(asked)
  const project = await storage.addProject({ workflowType: "quick-generate", sessionId: "ses_1" })
  const workflows = new SqliteWorkflowPersistence(storage.database)
  const run = exampleRun(project.id, ["prepare-context", "agent-proposal"], { routeId })
  await workflows.createRun(run)
  const onWorkflowEvent = vi.fn()
  const { stopWork } = createGeneration(storage.database, {
    resolveAgentServer: async () => {
      if (!isThere) throw new Error("The engine could not start")
      return engine.connection
    },
    currentModel: () => undefined,
    modelRoom: () => undefined,
    agentThinking: { onSessionBound() {}, onSessionPrompted() {}, onSessionReleased() {}, onEvent() {} },
    resumeCalibration: () => Promise.reject(new Error("Nobody resumes it")),
    onWorkflowEvent,
    onWorkflowLifecycle() {},
  })
  await stopWork(project)
  expect(await workflows.loadActiveRun(project.id)).toBeUndefined()
  expect((await workflows.loadLatestRun(project.id))?.run.status).toBe("CANCELLED")
  expect([...new Set(asked)]).toEqual(isThere ? ["POST /session/ses_1/abort"] : [])
  expect(onWorkflowEvent).toHaveBeenCalledTimes(isThere ? 0 : 1)
})
