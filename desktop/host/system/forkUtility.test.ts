import { spawnSync } from "node:child_process"
import { fileURLToPath } from "node:url"
import { expect, test } from "vitest"
import type { UtilityProcess } from "../port/UtilityProcess.ts"
import { forkUtility } from "./forkUtility.ts"

const script = fileURLToPath(new URL("../fixture/utility.ts", import.meta.url))

const exit = (utility: UtilityProcess) =>
  new Promise<number | undefined>((resolve) => utility.once("exit", (code) => resolve(code)))

test("the end of a process is told after all that it said", async () => {
  const told: unknown[] = []
  const utility = forkUtility(script, { serviceName: "fixture" }, ({ reason }) => told.push(reason))
  utility.on("message", (message) => told.push(message))
  utility.postMessage("leave")
  expect(await exit(utility)).toBe(3)
  expect(told).toEqual([{ answer: "leave" }, "abnormal-exit"])
})

test("a killed process takes the programs along that it started", async () => {
  const utility = forkUtility(script, { serviceName: "fixture" }, () => {})
  const programs = new Promise<readonly number[]>((resolve) =>
    utility.on("message", (message) => Array.isArray(message) && resolve(message)),
  )
  utility.postMessage("start programs")
  const ids = (await programs).join(",")
  // The dead can stay in the list, marked with a Z, until somebody asks for them.
  const running = () => spawnSync("ps", ["-o", "stat=", "-p", ids], { encoding: "utf8" }).stdout.match(/^[^Z]/gm)
  expect(running()).toHaveLength(2)
  utility.kill()
  expect(await exit(utility)).toBeUndefined()
  expect(running()).toBeNull()
})
