/*
 * Runs the installation service against a temporary directory of shell scripts named like npm,
 * pnpm and the engine, and against a local HTTP server that answers as registry and publisher.
 * Each script appends its call to one log, so the tests judge an upgrade by the commands it ran as
 * well as by its result. A test builds its machine first, hands the service's work to `use` and
 * reads the log afterwards. `using` then closes the server and removes the directory, while the
 * stubbed environment is put back after each test.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Layer, Logger } from "effect"
import { createHash } from "node:crypto"
import { once } from "node:events"
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, vi } from "vitest"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as Installation from "./Installation.ts"

afterEach(() => void vi.unstubAllEnvs())

/** Tools that note how they are called, and a publisher. */
const surroundings = async (
  tools: Readonly<Record<string, string>>,
  answers: Readonly<Record<string, string>> = {},
) => {
  const root = mkdtempSync(join(tmpdir(), "installation-"))
  const log = join(root, "log")
  writeFileSync(log, "")
  for (const [name, script] of Object.entries(tools)) {
    // The call is noted before the tool's own text runs, so a tool with an empty text still leaves
    // its line and exits with 0.
    writeFileSync(join(root, name), `#!/bin/sh\necho "${name} $*" >> ${log}\n${script}\n`)
    chmodSync(join(root, name), 0o755)
  }
  const publisher = createServer(({ url = "" }, response) => {
    response.statusCode = url in answers ? 200 : 404
    response.end(answers[url])
  }).listen(0, "127.0.0.1")
  // The system picks the port, as 0 was asked for, and `address()` knows it only once the server
  // listens.
  await once(publisher, "listening")
  const address = `http://127.0.0.1:${(publisher.address() as AddressInfo).port}`
  // The directory comes first, so its scripts win over real tools of the same name. The other two
  // folders are still needed for the shell itself.
  vi.stubEnv("PATH", `${root}:/bin:/usr/bin`)
  vi.stubEnv("npm_config_registry", address)
  vi.stubEnv("TESSARET_GITHUB_API_URL", address)
  return {
    address,
    use: <A, E>(
      work: (installation: Installation.Interface) => Effect.Effect<A, E>,
      build: Partial<Installation.Build>,
    ) => {
      const layer = Installation.layerOf({ channel: "latest", executable: join(root, "engine"), ...build })
      const node = LayerNode.compile(Installation.node, [
        [Installation.node, { ...Installation.node, implementation: layer }],
      ])
      return Effect.runPromise(
        Installation.Service.use(work).pipe(
          Effect.provide([node as Layer.Layer<Installation.Service>, Logger.layer([])]),
        ),
      )
    },
    // An empty log splits into one empty string, so `[""]` means that nothing was called.
    calls: () => readFileSync(log, "utf8").trim().split("\n"),
    [Symbol.dispose]() {
      publisher.close()
      rmSync(root, { recursive: true })
    },
  }
}

const upgradeNewest = (installation: Installation.Interface) =>
  Effect.gen(function* () {
    const method = yield* installation.method()
    const version = yield* installation.latest(method)
    yield* installation.upgrade(method, version)
    return [method, version]
  })

it("an engine is upgraded with the tool that has installed it", async () => {
  using machine = await surroundings(
    { npm: "", pnpm: "echo tessaret-ai 1.0.0", engine: "" },
    { "/tessaret-ai/latest": '{"version":"1.2.0"}' },
  )
  // npm is asked first and lists nothing, then pnpm's list names the package. The channel `latest`
  // leads to the path `/tessaret-ai/latest`.
  assert.deepStrictEqual(await machine.use(upgradeNewest, {}), ["pnpm", "1.2.0"])
  // The listings that found the tool come earlier in the log, hence only the last two calls are
  // compared.
  assert.deepStrictEqual(machine.calls().slice(-2), ["pnpm install -g tessaret-ai@1.2.0", "engine --version"])
})

it("nothing is installed for a build of one's own, and nothing but a version", async () => {
  using machine = await surroundings({ npm: "echo tessaret-ai" })
  const messageOf = (method: Installation.Method, target: string, build = {}) =>
    machine.use(({ upgrade }) => Effect.map(Effect.flip(upgrade(method, target)), ({ message }) => message), build)
  assert.strictEqual(await machine.use(({ method }) => method(), { channel: "local" }), "unknown")
  assert.match(await messageOf("npm", "1.2.0", { channel: "local" }), /Unknown installation method/)
  assert.match(await messageOf("npm", "npm:other@1.0.0"), /Not a version/)
  // yarn can be found as a method, but there is no upgrade command for it.
  assert.match(await messageOf("yarn", "1.2.0"), /Unknown installation method: yarn/)
  assert.deepStrictEqual(machine.calls(), [""])
})

it("the install script runs only when it is the published one", async () => {
  const code = 'engine "script $VERSION"'
  using machine = await surroundings({ engine: "" }, { "/install": code })
  const address = `${machine.address}/install`
  const upgrade = (sha256?: string) =>
    machine.use(({ upgrade }) => Effect.result(upgrade("curl", "1.2.0")), {
      script: sha256 ? { address, sha256 } : undefined,
    })
  assert.isTrue((await upgrade())._tag === "Failure")
  assert.isTrue((await upgrade("0".repeat(64)))._tag === "Failure")
  assert.deepStrictEqual(machine.calls(), [""])
  assert.isTrue((await upgrade(createHash("sha256").update(code).digest("hex")))._tag === "Success")
  // The code reached the shell through stdin and its `$VERSION` through the environment.
  assert.deepStrictEqual(machine.calls(), ["engine script 1.2.0", "engine --version"])
})
