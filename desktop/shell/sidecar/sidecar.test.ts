import { spawnSync } from "node:child_process"
import { expect, it } from "vitest"
import { forkUtility } from "../../host/system/forkUtility.ts"
import { sidecarScript } from "./forkSidecar.ts"

it("messages that are no command get no answer, and a stop ends even an engine that never started", async () => {
  const sidecar = forkUtility(sidecarScript, { serviceName: "engine" }, () => undefined)
  const answers: unknown[] = []
  sidecar.on("message", (message) => answers.push(message))
  const start = { type: "start", hostname: "127.0.0.1", password: "secret", userDataPath: "/nowhere" }
  for (const message of [null, "stop", {}, start, { ...start, port: "4096" }, { type: "stop", port: "4096" }]) {
    sidecar.postMessage(message)
  }
  const code = await new Promise((resolve) => sidecar.once("exit", resolve))
  expect([code, answers]).toEqual([0, [{ type: "stopped" }]])
})

it("only runs as a process of the application", () => {
  const { status, stderr } = spawnSync(process.execPath, [sidecarScript], { encoding: "utf8" })
  expect([status, stderr]).toEqual([1, expect.stringContaining("Sidecar parent port unavailable")])
})
