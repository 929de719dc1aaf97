import { execFile, spawn } from "node:child_process"
import { once } from "node:events"
import { readFileSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { promisify } from "node:util"
import { expect, it, vi } from "vitest"
import { processesWith } from "../../../desktop/testing/processesWith.ts"
import { temporaryFolder } from "../../../desktop/testing/temporaryFolder.ts"
import { asks, call } from "../../testing/answers.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"

const program = join(import.meta.dirname, "../main.ts")

/** The program with directories of its own, whose service ends with the test. */
const openProgram = () => {
  const folder = temporaryFolder()
  const directories = Object.fromEntries(
    ["DATA", "CONFIG", "CACHE", "STATE"].map((kind) => [`XDG_${kind}_HOME`, join(folder.path, kind)]),
  )
  const record = join(folder.path, "STATE/tessaret/service.json")
  const run = async (command: string, settings: Readonly<Record<string, string>> = {}) => {
    const env = { ...process.env, ...directories, ...settings }
    const { stdout } = await promisify(execFile)(process.execPath, [program, ...command.split(" ")], { env })
    return stdout.trim()
  }
  return {
    folder: folder.path,
    run,
    record,
    /** Of the service. */
    pid: () => JSON.parse(readFileSync(record, "utf8")).pid as number,
    async [Symbol.asyncDispose]() {
      await run("service stop")
      folder[Symbol.dispose]()
    },
  }
}

const ask = async (url: string, password: string, body?: unknown) => {
  const headers = { authorization: `Basic ${btoa(`tessaret:${password}`)}`, "content-type": "application/json" }
  const response = await fetch(url, { method: "POST", headers, body: JSON.stringify(body ?? {}) })
  return (response.status === 204 ? {} : await response.json()) as { id?: string; data?: { id: string } }
}

const other = { TESSARET_CONFIG_CONTENT: `{ "username": "other" }` }

it.concurrent("one service runs for all who start it, and takes new settings when they start it again", async () => {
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

it.concurrent("a record whose port and process id belong to others by now leads to a new service", async () => {
  await using engine = openProgram()
  await engine.run("service start")
  const record = readFileSync(engine.record, "utf8")
  process.kill(engine.pid(), "SIGKILL")
  await vi.waitFor(async () => expect(await engine.run("service status")).toBe("stopped"), 20_000)
  const heard: unknown[] = []
  const other = createServer((request, response) => response.end(`{ "request": ${heard.push(request.url)} }`))
  // Not the service's own last port: another test's engine may have that by now.
  await once(other.listen(0, "127.0.0.1"), "listening")
  const taken = `http://127.0.0.1:${(other.address() as AddressInfo).port}`
  const bystander = spawn("sleep", ["60"])
  try {
    writeFileSync(
      engine.record,
      JSON.stringify({ ...JSON.parse(record), url: taken, pid: bystander.pid, build: "older" }),
    )
    expect(await engine.run("service status")).toBe("stopped")
    const url = await engine.run("service start")
    expect(url).not.toBe(taken)
    expect(await engine.run("service status")).toBe(`running ${url}`)
    expect([heard, bystander.exitCode, bystander.signalCode]).toEqual([[], null, null])
  } finally {
    bystander.kill()
    other.close()
  }
}, 120_000)

it.concurrent("a service whose record was damaged is found again, and one that was replaced ends", async () => {
  await using engine = openProgram()
  const url = await engine.run("service start")
  const pid = engine.pid()
  writeFileSync(engine.record, "{")
  await vi.waitFor(async () => expect(await engine.run("service status")).toBe(`running ${url}`), 20_000)
  // It would write its record again before the next start reads it.
  process.kill(pid, "SIGSTOP")
  writeFileSync(engine.record, "null")
  const next = await engine.run("service start").finally(() => process.kill(pid, "SIGCONT"))
  expect(next).not.toBe(url)
  await vi.waitFor(() => expect(processesWith(engine.folder).map(Number.parseFloat)).not.toContain(pid), 20_000)
  expect(await engine.run("service status")).toBe(`running ${next}`)
}, 120_000)

it.concurrent.each([
  ["/session", "prompt_async", { parts: [{ type: "text", text: "wait" }] }, "sleep 86317"],
  ["/api/session", "prompt", { prompt: { text: "wait" } }, "sleep 86318"],
])(
  "an agent of %s keeps its service, whose commands end when it is killed",
  async (sessions, task, prompt, command) => {
    await using model = await ScriptedModel.open([[asks("wait"), [call("bash", { command, description: "Waits" })]]])
    const options = { baseURL: model.baseURL, apiKey: "key" }
    const provider = { tests: { npm: "@ai-sdk/openai-compatible", options, models: { scripted: {} } } }
    await using engine = openProgram()
    writeFileSync(join(engine.folder, "tessaret.json"), JSON.stringify({ model: "tests/scripted", provider }))
    const url = await engine.run("service start")
    const password = await engine.run("service get password")
    const address = (path: string) => `${url}${path}?directory=${encodeURIComponent(engine.folder)}`
    const { id, data } = await ask(address(sessions), password, { location: { directory: engine.folder } })
    await ask(address(`${sessions}/${id ?? data?.id}/${task}`), password, prompt)
    await vi.waitFor(() => expect(processesWith(command)).not.toEqual([]), 30_000)
    expect(await engine.run("service status", other)).toBe(`running ${url}`)
    expect(await engine.run("service start", other)).toBe(url)

    process.kill(engine.pid(), "SIGKILL")
    expect(await engine.run("service status")).toBe("stopped")
    await engine.run("service start", other)
    expect(processesWith(command)).toEqual([])
  },
  120_000,
)
