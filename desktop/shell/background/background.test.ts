import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { checkHealth } from "../sidecar/checkHealth.ts"
import { testApplication } from "../testing/testApplication.ts"
import type { ServiceConnection } from "./createBackgroundCliSupervisor.ts"
import { installCli, removeOtherCopies } from "./installCli.ts"
import { runCli, serviceUrl } from "./runCli.ts"
import { startBackgroundCli } from "./startBackgroundCli.ts"

const root = join(import.meta.dirname, "../../..")

const silent = { log: () => {}, warn: () => {}, error: () => {} }

it.each([
  ["http://127.0.0.1:4096", "http://127.0.0.1:4096"],
  ["running http://127.0.0.1:4096", "http://127.0.0.1:4096"],
  ["outdated http://127.0.0.1:4096", undefined],
  ["stopped", undefined],
])("the status %j leads to %s", (status, url) => {
  expect(serviceUrl(status)).toBe(url)
})

it("the service outlives its starter, is found again, and comes back after it was killed", async () => {
  using application = testApplication()
  const log: unknown[] = []
  const note = (...line: unknown[]) => log.push(line)
  const logger = { log: note, warn: note, error: note }
  const changed = Promise.withResolvers<ServiceConnection>()
  const first = await startBackgroundCli(root, logger, {}, () => {})
  first.stop()
  const second = await startBackgroundCli(root, logger, {}, changed.resolve)
  try {
    expect(second.connection).toEqual(first.connection)
    const record = join(application.userData, "tessaret-state/tessaret/service.json")
    process.kill(JSON.parse(readFileSync(record, "utf8")).pid, "SIGKILL")
    const { url, password } = await changed.promise
    expect(password).not.toBe(first.connection.password)
    expect(await checkHealth(url, password)).toBe(true)
    expect(JSON.stringify(log)).not.toContain(password)
  } finally {
    second.stop()
    const program = [process.execPath, join(root, "engine/cli/main.ts")] as const
    await runCli(program, ["service", "stop"], silent, { stateHome: join(application.userData, "tessaret-state") })
  }
}, 90_000)

it("each version is copied once, and stays while the service runs on it", async () => {
  const node = process.platform === "win32" ? "node.exe" : "node"
  using source = temporaryFolder({ "engine/cli/main.js": "", "node_modules/a.js": "", "package.json": "", [node]: "" })
  using target = temporaryFolder()
  const install = (version: string) => installCli(source.path, target.path, version, silent)
  const [running] = await install("1.0 a/b")
  await install("1.1")
  const newest = await install("1.2")
  expect(await install("1.2")).toEqual(newest)
  await removeOtherCopies(target.path, newest, running)
  expect(readdirSync(target.path)).toEqual(["1.0-a-b", "1.2"])
  await expect(installCli(target.path, target.path, "1.3", silent)).rejects.toThrow()
  expect(readdirSync(target.path)).toEqual(["1.0-a-b", "1.2"])
})
