import { assert, layer } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { spawn } from "node:child_process"
import { createServer, type AddressInfo } from "node:net"
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import * as Global from "../../foundation/environment/Global.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as TestRepository from "../testing/TestRepository.ts"
import { parseRemote } from "./Repository.ts"
import * as RepositoryCache from "./RepositoryCache.ts"

const freePort = () =>
  new Promise<number>((resolve) => {
    const server = createServer().listen(0, "127.0.0.1", () => {
      const { port } = server.address() as AddressInfo
      server.close(() => resolve(port))
    })
  })

/** Git's own server for the repositories in a folder. */
const serve = (folder: string) =>
  Effect.gen(function* () {
    const port = yield* Effect.promise(freePort)
    const options = ["--reuseaddr", "--export-all", "--listen=127.0.0.1", `--port=${port}`, `--base-path=${folder}`]
    // With a group of its own: git starts the server itself as a further process.
    const start = Effect.sync(() =>
      spawn("git", ["daemon", "--verbose", ...options], { stdio: ["ignore", "ignore", "pipe"], detached: true }),
    )
    const server = yield* Effect.acquireRelease(start, ({ pid }) => Effect.sync(() => process.kill(-pid!)))
    yield* Effect.promise(() => new Promise((ready) => server.stderr.once("data", ready)))
    return `git://127.0.0.1:${port}`
  })

const services = Layer.unwrap(
  Effect.gen(function* () {
    const root = yield* TestRepository.temporaryFolder
    const directories = { ...Global.Path, state: join(root, "state"), repos: join(root, "repos") }
    return LayerNode.compile(RepositoryCache.node, [[Global.node, Global.layerOf(directories)]])
  }),
)

/** A repository that is served, and the checkout of it. */
const served = Effect.gen(function* () {
  const source = yield* TestRepository.make({ "a.txt": "1" })
  const address = yield* serve(dirname(source.root))
  const reference = parseRemote(`${address}/${basename(source.root)}`)
  const ensure = (more: object = {}) => RepositoryCache.use.ensure({ reference, refresh: true, ...more })
  return { source, ensure }
})

layer(services, { excludeTestServices: true })("a checkout", (it) => {
  it.effect(
    "follows its repository, and survives whatever was interrupted there",
    () =>
      Effect.gen(function* () {
        const { source, ensure } = yield* served
        const both = [ensure({ refresh: false }), ensure({ refresh: false })] as const
        const [first, second] = yield* Effect.all(both, { concurrency: 2 })
        assert.deepStrictEqual([first.status, second.status].toSorted(), ["cached", "cloned"])
        const path = (name: string) => join(first.localPath, name)
        const text = () => readFileSync(path("a.txt"), "utf8")
        assert.strictEqual(text(), "1")

        source.commit({ "a.txt": "2" })
        for (const name of ["index.lock", "shallow.lock"]) writeFileSync(path(`.git/${name}`), "")
        writeFileSync(path("a.txt"), "changed here")
        const { head } = yield* ensure()
        assert.strictEqual(text(), "2")
        assert.strictEqual(head, source.git("rev-parse", "HEAD").trim())

        rmSync(path(".git"), { recursive: true })
        mkdirSync(`${first.localPath}.new/half`, { recursive: true })
        assert.strictEqual((yield* ensure()).status, "cloned")

        rmSync(source.path(".git"), { recursive: true })
        assert.strictEqual((yield* Effect.flip(ensure()))._tag, "RepositoryCacheFetchFailedError")
        assert.strictEqual(text(), "2")
      }).pipe(Effect.scoped),
    60_000,
  )

  it.effect(
    "can be of any branch that exists",
    () =>
      Effect.gen(function* () {
        const { source, ensure } = yield* served
        source.git("branch", "other")
        assert.deepInclude(yield* ensure({ branch: "other" }), { status: "cloned", branch: "other" })
        assert.strictEqual((yield* ensure({ branch: "other" })).status, "refreshed")
        const missing = yield* Effect.flip(ensure({ branch: "missing" }))
        assert.strictEqual(missing._tag, "RepositoryCacheCloneFailedError")
        const unusable = yield* Effect.flip(ensure({ branch: "--upload-pack=date" }))
        assert.strictEqual(unusable._tag, "RepositoryCacheInvalidBranchError")
      }).pipe(Effect.scoped),
    60_000,
  )
})
