/*
 * Checks what loadModule keeps and what it loads afresh, in a separate Node process. The script
 * writes small modules into a temporary folder, loads the same three names in three rounds with a
 * change before the second and third, and prints the values as JSON for the test to compare.
 */
import { assert, it } from "@effect/vitest"
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import * as Process from "../foundation/process/Process.ts"

/** Node's own loader, which the test runner replaces in its processes. */
const script = (folder: string) => `
  import { writeFileSync } from "node:fs"
  import { join } from "node:path"
  import { loadModule } from ${JSON.stringify(new URL("./loadModule.ts", import.meta.url))}
  const write = (name, code) => writeFileSync(join(${JSON.stringify(folder)}, name), code)
  const load = (name) => loadModule(join(${JSON.stringify(folder)}, name)).then(({ value }) => value, () => "failed")
  const seen = []
  const see = async () => seen.push([await load("module.ts"), await load("common.cjs"), await load("offline.js")])

  write("module.ts", "import { part } from './part'; export const value = { part }")
  write("part.ts", "export const part: string = 'old'")
  write("common.cjs", "exports.value = require('./data.cjs')")
  write("data.cjs", "module.exports = 'old'")
  write("offline.js", "if (!globalThis.online) throw new Error('offline'); export const value = 'online'")
  await see()
  globalThis.online = true
  await see()
  write("part.ts", "export const part: string = 'mended'")
  write("data.cjs", "module.exports = 'mended'")
  await see()
  console.log(JSON.stringify({ seen, isKept: seen[0][0] === seen[1][0] }))
`

it("modules are loaded once, and again when a file of theirs was mended or they couldn't be loaded", async () => {
  const folder = await mkdtemp(join(tmpdir(), "modules-"))
  try {
    // The script uses import statements and awaits at its top level, so Node has to read it as an
    // ES module.
    const { text } = await Process.text([process.execPath, "--input-type=module", "-e", script(folder)])
    // Before the second round only the online flag changes: the module that threw runs again, the
    // others stay. Before the third, only files that they import are rewritten. Object identity is
    // lost in JSON, so the script compares it itself and prints isKept.
    assert.deepStrictEqual(JSON.parse(text), {
      seen: [
        [{ part: "old" }, "old", "failed"],
        [{ part: "old" }, "old", "online"],
        [{ part: "mended" }, "mended", "online"],
      ],
      isKept: true,
    })
  } finally {
    await rm(folder, { recursive: true })
  }
}, 120_000)
