import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Benchmark } from "../bench/Benchmark.ts"
import { compare, showBlankPage, type Shown } from "./host/host.bench.ts"
import { type RunOptions, RunningVantelo } from "./testing/RunningVantelo.ts"

/** What the user waits for after `npm start`. The page's scripts hold its first frame back until it has loaded. */
export const showFirstWindow = async (options: RunOptions): Promise<Shown> => {
  const vantelo = new RunningVantelo(options)
  return {
    time: await vantelo.started(),
    async end() {
      vantelo.process.kill("SIGTERM")
      await vantelo.exited
    },
  }
}

export const benchmarks: Benchmark[] = [
  {
    name: "from the start of Vantelo to the first frame of its window",
    yardstick: "the bare browser showing a blank page",
    limit: 2,
    async measure() {
      const folder = mkdtempSync(join(tmpdir(), "start-bench-"))
      try {
        return await compare(
          () => showFirstWindow({ home: folder }),
          () => showBlankPage(join(folder, "bare")),
        )
      } finally {
        rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
      }
    },
  },
]
