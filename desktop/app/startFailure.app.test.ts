import { expect, onTestFinished, test, vi } from "vitest"
import { RunningVantelo } from "../testing/RunningVantelo.ts"

test("where there is no browser, the start ends with the reason", async () => {
  vi.stubEnv("VANTELO_BROWSER", "/none")
  onTestFinished(() => void vi.unstubAllEnvs())
  await using vantelo = new RunningVantelo()
  expect(await vantelo.exited).toBe(1)
  expect(vantelo.log("main")).toMatch(/could not start[^]+"\/none", which cannot be run/)
})
