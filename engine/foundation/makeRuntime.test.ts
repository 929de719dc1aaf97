/*
 * Tests serviceUse within this process and makeRuntime in a process of its own. The second needs
 * that because services are shared throughout a process and the directories are given by
 * environment variables. The child prints its findings as one line of JSON, and the test then
 * compares them and looks at the files left in the folder.
 */
import { assert, describe, it } from "@effect/vitest"
import { Context, Effect, Exit } from "effect"
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import * as Process from "./process/Process.ts"
import { serviceUse } from "./service/serviceUse.ts"

describe("serviceUse", () => {
  class Greeter extends Context.Service<Greeter, { readonly greet: (name: string) => Effect.Effect<string> }>()(
    "Greeter",
  ) {}
  const use = serviceUse(Greeter)

  it.effect("calls the operation of the service that is there when it runs", () =>
    Effect.gen(function* () {
      assert.strictEqual(use.greet, use.greet)
      // Made while no Greeter is provided: the service is looked up only when the effect runs, so
      // the same value can be run against two different ones below.
      const hello = use.greet("Ada")
      const polite = { greet: (name: string) => Effect.succeed(`Hello, ${name}`) }
      assert.strictEqual(yield* Effect.provideService(hello, Greeter, polite), "Hello, Ada")
      // The cast gets a service without greet past the compiler, to reach the failure at run time.
      const mute = Effect.provideService(hello, Greeter, {} as Greeter["Service"])
      const exit = yield* Effect.exit(mute)
      assert.isTrue(Exit.isFailure(exit))
      assert.include(String(exit), "Service method not found: greet")
    }),
  )
})

/**
 * Gives a quoted, absolute URL that can be pasted into the child's source, where a relative path
 * would not start from this file.
 */
const address = (module: string) => JSON.stringify(new URL(module, import.meta.url))

/** What a process prints that loads the engine with its directories in `folder`. */
const engineIn = async (folder: string, script: string) => {
  const bases = ["DATA", "CONFIG", "STATE", "CACHE"].map((base) => [`XDG_${base}_HOME`, join(folder, base)])
  const imports = `
    import { Context, Effect, Layer } from ${JSON.stringify(import.meta.resolve("effect"))}
    import { makeRuntime, Global } from ${address("../index.ts")}
  `
  // As a module the script may use import statements and await at its top level.
  const argv = [process.execPath, "--input-type=module", "-e", imports + script]
  return (await Process.text(argv, { env: { ...Object.fromEntries(bases), TMPDIR: join(folder, "TMP") } })).text
}

it("the engine starts with its directories, builds a service once for all callers, and logs what it does", async () => {
  const folder = await mkdtemp(join(tmpdir(), "engine-"))
  try {
    const printed = await engineIn(
      folder,
      `
      let builds = 0
      class Counter extends Context.Service()("Counter") {}
      const layer = Layer.effect(Counter, Effect.sync(() => ({ builds: ++builds })))
      const [first, second] = [makeRuntime(Counter, layer), makeRuntime(Counter, layer)]
      const read = ({ builds }) => Effect.as(Effect.log("read", { builds }), builds)
      const unused = builds
      const all = await Promise.all([first.runPromise(read), first.runPromise(read), second.runPromise(read)])
      const failure = await first.runPromise(() => Effect.fail("typed")).catch((error) => error)
      console.log(JSON.stringify([unused, ...all, first.runSync(read), failure, Global.Path.state]))
    `,
    )
    // In order: no build before the first call although both runtimes exist, then 1 for three
    // concurrent calls over two runtimes and for a later runSync, the plain value of a typed
    // failure, and the state directory.
    assert.deepStrictEqual(JSON.parse(printed), [0, 1, 1, 1, 1, "typed", join(folder, "STATE", "tessaret")])
    // Fails on a missing directory as well as on an extra one.
    assert.sameMembers(await readdir(folder), ["DATA", "CONFIG", "STATE", "CACHE", "TMP"])
    const log = join(folder, "DATA", "tessaret", "log")
    const [file = ""] = await readdir(log)
    // Three calls of runPromise and one of runSync log a line each; the failing call logs none of
    // these.
    assert.lengthOf((await readFile(join(log, file), "utf8")).match(/message=read builds=1\n/g) ?? [], 4)
  } finally {
    await rm(folder, { recursive: true })
  }
}, 120_000)
