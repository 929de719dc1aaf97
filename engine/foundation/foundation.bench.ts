import { spawnSync } from "node:child_process"
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { type Benchmark, medianTime } from "../../bench/Benchmark.ts"

const address = (module: string) => JSON.stringify(new URL(module, import.meta.url))

const firstCall = `
  import { makeRuntime } from ${address("./makeRuntime.ts")}
  import * as FSUtil from ${address("./filesystem/FSUtil.ts")}
  import * as LayerNode from ${address("./service/LayerNode.ts")}
  const files = makeRuntime(FSUtil.Service, LayerNode.compile(FSUtil.node))
  if (!(await files.runPromise((service) => service.isDir("/")))) process.exitCode = 1
`

/** Keeps the engine's directories away from the user's. */
const inFolder = (folder: string) => ({
  ...process.env,
  TMPDIR: folder,
  ...Object.fromEntries(["DATA", "CONFIG", "STATE", "CACHE"].map((base) => [`XDG_${base}_HOME`, join(folder, base)])),
})

const run = (script: string, env: NodeJS.ProcessEnv) => {
  const { status, stderr } = spawnSync(process.execPath, ["--input-type=module", "-e", script], { env })
  if (status !== 0) throw new Error(stderr.toString())
}

const measure = async () => {
  const folder = mkdtempSync(join(tmpdir(), "engine-start-"))
  const env = inFolder(folder)
  try {
    return { yardstick: await medianTime(9, () => run("", env)), cost: await medianTime(9, () => run(firstCall, env)) }
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export const benchmarks: ReadonlyArray<Benchmark> = [
  {
    name: "the first call of a service of the engine's foundation, from its sources",
    yardstick: "starting bare Node",
    limit: 12,
    measure,
  },
]
