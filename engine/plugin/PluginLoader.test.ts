/*
 * Publishes plugin packages to a local registry, writes a project that uses them, and starts an
 * engine on it in a separate process. Each plugin sets one variable through the "shell.env" hook;
 * the process prints the variables as JSON, so a plugin that failed to load shows as a missing
 * key.
 */
import { assert, it } from "@effect/vitest"
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import * as Process from "../foundation/process/Process.ts"
import * as LoopbackRegistry from "../package/LoopbackRegistry.ts"

/**
 * Gives a quoted absolute address to paste into the script, whose own code has no file from which
 * relative imports could start.
 */
const address = (module: string) => JSON.stringify(new URL(module, import.meta.url))

/** An engine of its own that prints the variables which its plugins give to programs. */
const script = (directory: string) => `
  import { Effect } from ${JSON.stringify(import.meta.resolve("effect"))}
  import { makeRuntime } from ${address("../index.ts")}
  import * as DurableEvents from ${address("../foundation/event/DurableEvents.ts")}
  import { InstanceRef } from ${address("../foundation/instance/InstanceRef.ts")}
  import * as LayerNode from ${address("../foundation/service/LayerNode.ts")}
  import * as InternalPlugins from ${address("./InternalPlugins.ts")}
  import * as Plugin from ${address("./Plugin.ts")}
  const directory = ${JSON.stringify(directory)}
  const instance = { directory, worktree: directory, project: { id: "p", worktree: directory } }
  const plugins = makeRuntime(Plugin.Service, LayerNode.compile(Plugin.node, [
    [DurableEvents.node, DurableEvents.layerOf()],
    [InternalPlugins.node, InternalPlugins.layerOf(() => [])],
  ]))
  const { env } = await plugins.runPromise((service) =>
    Effect.provideService(service.trigger("shell.env", { cwd: directory }, { env: {} }), InstanceRef, instance))
  console.log(JSON.stringify(env))
`

/**
 * The value is source code, not text: "word as string" is pasted as it is, and runs only once the
 * types are removed.
 */
const body = (name: string, value = `"yes"`) =>
  `async () => ({ "shell.env": async (_, { env }) => { env["${name}"] = ${value} } })`

it("plugins are loaded from files and packages, in JavaScript and in TypeScript", async () => {
  const root = await realpath(await mkdtemp(join(tmpdir(), "plugins-")))
  const registry = await LoopbackRegistry.open(root)
  try {
    // The only entry is the subpath "./server"; the package has no main one.
    await registry.publish(
      {
        name: "@loopback/modern",
        version: "1.0.0",
        exports: { "./server": { import: "./server.js" } },
        type: "module",
      },
      { "server.js": `export default { server: ${body("MODERN")} }` },
    )
    // This is CommonJS with a directory as main. Importing it in Node gives the whole exports
    // object as default, so the plugin sits one default deeper.
    await registry.publish(
      { name: "@loopback/compiled", version: "1.0.0", main: "lib" },
      { "lib/index.js": `exports.__esModule = true; exports.default = { server: ${body("COMPILED")} }` },
    )
    // Node itself doesn't strip types from files inside node_modules, so this package needs the
    // loader's help.
    await registry.publish(
      { name: "@loopback/typed", version: "1.0.0" },
      {
        "index.ts": `import { word } from "./word.ts"; export default { server: ${body("TYPED", "word as string")} }`,
        "word.ts": `export const word: string = "yes"`,
      },
    )
    // Plugins of the user's own may import this one without installing it.
    await registry.publish(
      { name: "@tessaret-ai/plugin", version: "1.0.0", type: "module", exports: "./index.js" },
      { "index.js": `export const word = "yes"` },
    )
    // own.ts isn't listed in the configuration but found by its place. Its import lacks an
    // extension, and the helper's enum and constructor property need generated code, not just
    // removed types. The rejected promise would by default end a Node process before it prints.
    const files = {
      "tessaret.json": JSON.stringify({ plugin: ["@loopback/modern@^1", "@loopback/compiled", "@loopback/typed"] }),
      ".tessaret/plugins/own.ts": `
        import { word } from "@tessaret-ai/plugin"
        import { Answer } from "../helper"
        interface Unused {}
        Promise.reject(new Error("nobody handles this"))
        export const own = ${body("OWN", "new Answer(word as string).word")}`,
      ".tessaret/helper.ts": `
        export enum Unused { None }
        export class Answer { constructor(readonly word: string) {} }`,
    }
    for (const [path, text] of Object.entries(files)) {
      await mkdir(dirname(join(root, "project", path)), { recursive: true })
      await writeFile(join(root, "project", path), text)
    }
    // Keeps the engine's files under the temporary root: "DATA" becomes XDG_DATA_HOME, pointing to
    // DATA in there.
    const bases = ["DATA", "CONFIG", "STATE", "CACHE"].map((base) => [`XDG_${base}_HOME`, join(root, base)])
    const env = { ...registry.env, ...Object.fromEntries(bases), TESSARET_TEST_HOME: join(root, "home") }
    const { text } = await Process.text(
      [process.execPath, "--input-type=module", "-e", script(join(root, "project"))],
      { env },
    )
    // The whole output is parsed, so any other text printed there fails the test.
    assert.deepStrictEqual(JSON.parse(text), { MODERN: "yes", COMPILED: "yes", TYPED: "yes", OWN: "yes" })
  } finally {
    // The registry was opened on root, so it closes before the directory is removed.
    await registry.close()
    await rm(root, { recursive: true })
  }
}, 120_000)
