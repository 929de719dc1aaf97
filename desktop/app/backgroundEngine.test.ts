/*
 * Takes a real background engine through a failed start, a first launch by `restart` and a renewal
 * with changed settings. The steps build on each other, as each restart depends on what the one
 * before has left.
 */
import { join } from "node:path"
import { expect, it } from "vitest"
import { application } from "../shell/application.ts"
import { runCli } from "../shell/background/runCli.ts"
import { checkHealth } from "../shell/sidecar/checkHealth.ts"
import { testApplication } from "../shell/testing/testApplication.ts"
import { createBackgroundEngine } from "./backgroundEngine.ts"
import { root } from "./resolvePresentationRuntime.ts"

it("an engine that could not start does so with other settings, and takes new ones later", async () => {
  using opened = testApplication()
  Object.assign(application().host, { pages: { origin: "http://pages.test" } })
  const logger = { log: () => {}, warn: () => {}, error: () => {} }
  let settings: string | undefined
  const engine = createBackgroundEngine({
    logger,
    freePort: async () => 0,
    async environment() {
      if (!settings) throw new Error("No settings yet")
      return { TESSARET_CONFIG_CONTENT: settings }
    },
    onEvent: () => {},
    onStarted: () => {},
  })
  try {
    // Resolves although the launch fails: the failure is kept for whoever asks for the connection.
    await engine.start()
    await expect(engine.connection()).rejects.toThrow("No settings yet")
    settings = "{}"
    // No service exists yet, so this restart launches one; the next finds it and renews it.
    const first = await engine.restart()
    expect(await engine.connection()).toEqual(first)
    settings = `{ "username": "other" }`
    const second = await engine.restart()
    expect(second.password).not.toBe(first.password)
    expect(await checkHealth(second.url, second.password ?? "")).toBe(true)
  } finally {
    await engine.end()
    const stateHome = join(opened.userData, "tessaret-state")
    // The service can outlive the application, so its own command stops it too, using the state
    // directory of this test.
    await runCli([process.execPath, join(root, "engine/cli/main.ts")], ["service", "stop"], logger, { stateHome })
  }
}, 90_000)
