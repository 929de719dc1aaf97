import { expect, it } from "vitest"
import { application } from "../shell/application.ts"
import { freePort } from "../shell/system/freePort.ts"
import { checkHealth } from "../shell/sidecar/checkHealth.ts"
import { occupy, testSidecars } from "../shell/sidecar/testing/testSidecars.ts"
import { testApplication } from "../shell/testing/testApplication.ts"
import { createEngine, type Engine } from "./engineServer.ts"

const connected = async (engine: Engine) => {
  const { url, password } = await engine.connection()
  return [url, password ?? ""] as const
}

it("an engine whose port somebody has taken meanwhile listens on another one", async () => {
  using _application = testApplication()
  await using sidecars = await testSidecars()
  await using _ = await occupy(sidecars.port)
  Object.assign(application().host, sidecars.host)
  const failures: unknown[] = []
  const ports = [sidecars.port, await freePort()]
  const engine = createEngine({
    logger: { log: () => {}, warn: () => {}, error: (...failure) => failures.push(failure) },
    freePort: async () => ports.shift() ?? 0,
    environment: async () => sidecars.environment,
    onEvent: () => {},
    onStarted: () => {},
  })
  const other = `http://127.0.0.1:${ports[1]}`
  await engine.start()
  expect(await engine.connection()).toMatchObject({ url: other })
  const restarted = engine.restart()
  // Whoever begins something in this moment waits for the engine with its new settings.
  expect(await checkHealth(...(await connected(engine)))).toBe(true)
  expect(await restarted).toMatchObject({ url: other })
  expect(failures).toEqual([])
  await engine.end()
})

it("an engine whose port is taken while it starts anew moves to another one", async () => {
  using _application = testApplication()
  await using sidecars = await testSidecars()
  Object.assign(application().host, sidecars.host)
  await using thieves = new AsyncDisposableStack()
  let starts = 0
  const engine = createEngine({
    logger: { log: () => {}, warn: () => {}, error: () => {} },
    freePort,
    async environment() {
      if (starts++ > 0) thieves.use(await occupy(Number(new URL(url).port)))
      return sidecars.environment
    },
    onEvent: () => {},
    onStarted: () => {},
  })
  let url = ""
  await engine.start()
  url = (await engine.connection()).url
  const moved = await engine.restart()
  expect(moved.url).not.toBe(url)
  expect(await checkHealth(...(await connected(engine)))).toBe(true)
  await engine.end()
})

it("an engine that is stopped while it starts stays stopped", async () => {
  using _application = testApplication()
  await using sidecars = await testSidecars()
  Object.assign(application().host, sidecars.host)
  const asked = Promise.withResolvers<void>()
  let starts = 0
  const engine = createEngine({
    logger: { log: () => {}, warn: () => {}, error: () => {} },
    freePort,
    async environment() {
      starts++
      asked.resolve()
      return sidecars.environment
    },
    onEvent: () => {},
    onStarted: () => {},
  })
  const started = engine.start()
  await asked.promise
  await engine.stop()
  await started
  expect(starts).toBe(1)
  await engine.end()
})
