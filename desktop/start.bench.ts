import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Benchmark } from "../bench/Benchmark.ts"
import { compare, showBlankPage } from "./host/host.bench.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"

/** What the user waits for after `npm start`. The page's scripts hold its first frame back until it has loaded. */
const showFirstWindow = async (home: string) => {
  const vantelo = new RunningVantelo({ home })
  await vantelo.started()
  return async () => {
    vantelo.process.kill("SIGTERM")
    await vantelo.exited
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
          () => showFirstWindow(folder),
          () => showBlankPage(join(folder, "bare")),
        )
      } finally {
        rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
      }
    },
  },
]
