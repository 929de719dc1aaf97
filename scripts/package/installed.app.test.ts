import { execFileSync, fork } from "node:child_process"
import { generateKeyPairSync } from "node:crypto"
import { once } from "node:events"
import {
  createReadStream,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { afterAll, beforeAll, expect, test } from "vitest"
import { appVersion } from "../../desktop/app/identity.ts"
import { exportDeck, press, slidesOf, writeBrief } from "../../desktop/testing/deckSteps.ts"
import presentationScript from "../../desktop/testing/presentationScript.ts"
import { pressButton } from "../../desktop/testing/pressButton.ts"
import { RunningVantelo } from "../../desktop/testing/RunningVantelo.ts"
import { temporaryFolder } from "../../desktop/testing/temporaryFolder.ts"
import { until } from "../../desktop/testing/until.ts"
import { UPDATE_SOURCE_FILE } from "../../desktop/shell/updater/updaterSettings.ts"
import { createTessaretClient } from "../../engine/client/createTessaretClient.ts"
import { call } from "../../engine/testing/answers.ts"
import * as ScriptedModel from "../../engine/testing/ScriptedModel.ts"
import { root } from "../step.ts"
import { buildBundles } from "./buildBundles.ts"
import { layOut } from "./layOut.ts"
import { packUpdate, sourceOf, writeFeed } from "./updates.ts"

const folder = temporaryFolder({})
const programs = join(folder.path, "My programs")
const version = join(programs, "versions", appVersion)
const contents = () => globSync("**", { cwd: programs }).map((path) => [path, statSync(join(programs, path)).mtimeMs])
let installed: ReturnType<typeof contents>

beforeAll(async () => {
  await buildBundles()
  await layOut({ platform: "linux", arch: "x64" }, programs)
  installed = contents()
}, 120_000)
afterAll(() => folder[Symbol.dispose]())

test("an installed application makes a deck without its sources, and writes nothing where it lies", async () => {
  await using model = await ScriptedModel.open(presentationScript, { key: "secret" })
  await using vantelo = new RunningVantelo({ launcher: join(programs, "vantelo"), model: model.baseURL })
  const page = await vantelo.page()
  await writeBrief(page, "Tides", "Why the sea comes back")
  await press(page, "Generate deck")
  await press(page, "Review slides")
  const file = await exportDeck(vantelo, page)
  await page.getByText("The PowerPoint file was exported to the selected location.").waitFor()
  expect(slidesOf(file)).toContain("Why the sea comes back")
  expect(contents()).toEqual(installed)
}, 240_000)

/** The engine by itself, with no variable of the sources. */
const startEngine = async (home: string) => {
  const program = join(home, "engine.mjs")
  const engine = JSON.stringify(pathToFileURL(join(version, "engine/dist/engine.js")).href)
  const listen = `Server.listen({ hostname: "127.0.0.1", port: 0 })`
  writeFileSync(program, `const { Server } = await import(${engine})\nprocess.send((await ${listen}).url.href)\n`)
  const env = { PATH: "/usr/bin:/bin", HOME: home, TESSARET_EXPERIMENTAL_CODE_MODE: "true" }
  const child = fork(program, { execPath: join(version, "node"), execArgv: [], env })
  const [url] = (await once(child, "message")) as [string]
  const stop = async () => {
    const exited = once(child, "exit")
    child.kill("SIGKILL")
    await exited
  }
  return { url, [Symbol.asyncDispose]: stop }
}

const everything = join(root, "node_modules/@modelcontextprotocol/server-everything/dist/index.js")

const script = `return { sum: await tools.every["get-sum"]({ a: 2, b: 3 }) }`

test("the engine in it has its terminals, scripts, the tools of servers, and a page of its own", async () => {
  using home = temporaryFolder({})
  await using website = createServer((_, response) =>
    response.writeHead(200, { "content-type": "text/html" }).end("<h1>Tides</h1>"),
  ).listen(0, "127.0.0.1")
  await once(website, "listening")
  const address = `http://127.0.0.1:${(website.address() as AddressInfo).port}`
  await using model = await ScriptedModel.open(({ results }) => {
    if (results.length === 0) return call("execute", { code: script })
    if (results.length === 1) return call("webfetch", { url: address, format: "markdown" })
    if (results.length === 2) return call("bash", { command: "echo $((6 * 7))", description: "Counts" })
    return "Done."
  })
  const provider = { npm: "@ai-sdk/openai-compatible", options: { baseURL: model.baseURL, apiKey: "key" } }
  const config = {
    model: "acme/small",
    provider: { acme: { ...provider, models: { small: { tool_call: true } } } },
    mcp: { every: { type: "local", command: [process.execPath, everything] } },
    permission: "allow",
  }
  writeFileSync(join(home.path, "tessaret.json"), JSON.stringify(config))
  await using engine = await startEngine(home.path)
  const client = createTessaretClient({ baseUrl: engine.url, directory: home.path })

  const { data: session } = await client.session.create({}, { throwOnError: true })
  const parts = [{ type: "text" as const, text: "Hello" }]
  await client.session.prompt({ sessionID: session!.id, parts }, { throwOnError: true })
  const outputs = (await model.received(({ results }) => results.length === 3)).results.map(({ output }) => output)
  expect(outputs).toEqual([
    expect.stringContaining("The sum of 2 and 3 is 5"),
    expect.stringContaining("# Tides"),
    expect.stringContaining("42"),
  ])

  const { data: terminal } = await client.pty.create({ command: "sleep", args: ["60"] }, { throwOnError: true })
  expect(terminal).toMatchObject({ status: "running" })
  const page = await fetch(engine.url, { headers: { accept: "text/html" } })
  expect(await page.text()).toContain("<script")
  expect(contents()).toEqual(installed)
}, 60_000)

/** The same application under another version, without the room that a copy would take. */
const copyVersion = (from: string, to: string, version: string) => {
  execFileSync("cp", ["-al", from, to])
  const main = join(to, "desktop/dist/main.js")
  const code = readFileSync(main, "utf8")
  rmSync(main)
  writeFileSync(main, code.replace(/(?<=@vantelo\/desktop`;[^;]+=`)[\d.]+/, version))
}

test("an installed application loads a newer version, and is it after a restart", async () => {
  using place = temporaryFolder({})
  const [own, published] = [join(place.path, "Vantelo"), join(place.path, "published")]
  mkdirSync(join(published, "versions"), { recursive: true })
  copyVersion(version, join(published, "versions/0.2.0"), "0.2.0")
  await using site = createServer((request, response) => {
    const file = createReadStream(join(published, request.url!))
    file.on("error", () => response.destroy()).pipe(response)
  }).listen(0, "127.0.0.1")
  await once(site, "listening")
  const privateKey = generateKeyPairSync("ed25519").privateKey.export({ type: "pkcs8", format: "pem" }).toString()
  const publisher = { feed: `http://127.0.0.1:${(site.address() as AddressInfo).port}/latest.json`, privateKey }
  const target = { platform: "linux", arch: "x64" } as const
  const updates = JSON.stringify(sourceOf(publisher))
  writeFileSync(join(published, "versions/0.2.0", UPDATE_SOURCE_FILE), updates)
  writeFeed(
    { version: "0.2.0", archives: await packUpdate(published, target, published, "0.2.0") },
    publisher,
    published,
  )
  execFileSync("cp", ["-al", programs, own])
  writeFileSync(join(own, "versions", appVersion, UPDATE_SOURCE_FILE), updates)

  await using vantelo = new RunningVantelo({ launcher: join(own, "vantelo") })
  const page = await vantelo.page()
  const dialog = await page.context().waitForEvent("page", { timeout: 120_000 })
  await dialog.getByText("Vantelo 0.2.0 will be installed when you restart.").waitFor()
  await pressButton(dialog, "Restart")
  await vantelo.logged("main", "version=0.2.0")
  await until(() => readdirSync(join(own, "versions")).join() === "0.2.0")
}, 240_000)
