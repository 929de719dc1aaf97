import { execFile } from "node:child_process"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { promisify } from "node:util"
import { expect, it } from "vitest"
import { modelEnvironment } from "../../../desktop/app/modelSettings/modelEnvironment.ts"
import { processesWith } from "../../../desktop/testing/processesWith.ts"
import { temporaryFolder } from "../../../desktop/testing/temporaryFolder.ts"
import { asks, call } from "../../testing/answers.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"

const program = join(import.meta.dirname, "../main.ts")

/** The program with directories of its own, whose service ends with the test. */
const openProgram = (settings: Readonly<Record<string, string>> = {}) => {
  const folder = temporaryFolder()
  const directories = Object.fromEntries(
    ["DATA", "CONFIG", "CACHE", "STATE"].map((kind) => [`XDG_${kind}_HOME`, join(folder.path, kind)]),
  )
  const run = async (command: string, changed = settings) => {
    const env = { ...process.env, ...directories, ...changed }
    const { stdout } = await promisify(execFile)(process.execPath, [program, ...command.split(" ")], { env })
    return stdout.trim()
  }
  return {
    folder: folder.path,
    run,
    /** Of the service. */
    pid: () => JSON.parse(readFileSync(join(folder.path, "STATE/tessaret/service.json"), "utf8")).pid as number,
    async [Symbol.asyncDispose]() {
      await run("service stop")
      folder[Symbol.dispose]()
    },
  }
}

const ask = async (url: string, password: string, body?: unknown) => {
  const headers = { authorization: `Basic ${btoa(`tessaret:${password}`)}`, "content-type": "application/json" }
  const response = await fetch(url, { method: "POST", headers, body: JSON.stringify(body ?? {}) })
  return (response.status === 204 ? {} : await response.json()) as { readonly id: string }
}

const other = { TESSARET_CONFIG_CONTENT: `{ "username": "other" }` }

it("one service runs for all who start it, and takes new settings when they start it again", async () => {
  await using engine = openProgram()
  expect(await engine.run("service status")).toBe("stopped")
  const [one, two] = await Promise.all([engine.run("service start"), engine.run("service start")])
  expect(one).toBe(two)
  expect(await engine.run("service status")).toBe(`running ${one}`)
  const password = await engine.run("service get password")
  expect(await engine.run("service status", other)).toBe(`outdated ${one}`)
  const third = await engine.run("service start", other)
  expect(await engine.run("service status", other)).toBe(`running ${third}`)
  expect(await engine.run("service get password")).not.toBe(password)
}, 120_000)

it("an agent at work keeps its service, and its commands end with one that is killed", async () => {
  const command = "sleep 86317"
  await using model = await ScriptedModel.open([[asks("wait"), [call("bash", { command, description: "Waits" })]]])
  const limits = { contextLength: 128_000, temperature: 0, maxOutput: 16_000 }
  const settings = { providerName: "Tests", baseUrl: model.baseURL, modelId: "scripted", ...limits }
  await using engine = openProgram({ ...modelEnvironment(settings, "key") })
  const url = await engine.run("service start")
  const password = await engine.run("service get password")
  const address = (path: string) => `${url}${path}?directory=${encodeURIComponent(engine.folder)}`
  const { id } = await ask(address("/session"), password)
  await ask(address(`/session/${id}/prompt_async`), password, { parts: [{ type: "text", text: "wait" }] })
  await expect.poll(() => processesWith(command).length, { timeout: 30_000 }).toBeGreaterThan(0)
  expect(await engine.run("service status", other)).toBe(`running ${url}`)
  expect(await engine.run("service start", other)).toBe(url)

  process.kill(engine.pid(), "SIGKILL")
  expect(await engine.run("service status")).toBe("stopped")
  await engine.run("service start", other)
  expect(processesWith(command)).toEqual([])
}, 120_000)
