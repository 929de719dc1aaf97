import { spawnSync } from "node:child_process"
import { expect, it } from "vitest"

/** Leaves garbage, rests, and ends well when that is gone. */
const script = `
  import { collectAtRest } from ${JSON.stringify(new URL("./collectAtRest.ts", import.meta.url))}
  collectAtRest({ after: 0, rest: 200, work: 100 })
  const room = () => process.memoryUsage().heapTotal
  let held
  while (process.cpuUsage().user < 600_000) held = Array.from({ length: 300_000 }, () => ({}))
  held = undefined
  const most = room()
  setInterval(() => room() < most / 2 && process.exit(0), 50)
`

it("a process that rests gives back what its work has left in memory", () => {
  // Without it, V8 would do the same some time.
  const { status, stderr } = spawnSync(
    process.execPath,
    ["--no-memory-reducer", "--input-type=module", "--eval", script],
    { encoding: "utf8", timeout: 60_000 },
  )
  expect([status, stderr]).toEqual([0, ""])
}, 70_000)

/** Ends well when nothing has been collected for a while, after the first time. */
const fullScript = `
  import { PerformanceObserver } from "node:perf_hooks"
  import { setTimeout as pause } from "node:timers/promises"
  import { collectAtRest } from ${JSON.stringify(new URL("./collectAtRest.ts", import.meta.url))}
  globalThis.held = Array.from({ length: 1_000_000 }, (_, index) => ({ index }))
  await pause(100)
  let collections = 0
  new PerformanceObserver((list) => (collections += list.getEntries().length)).observe({ entryTypes: ["gc"] })
  collectAtRest({ after: 0, rest: 200, work: 50 })
  while (collections === 0) await pause(50)
  const first = collections
  await pause(1_500)
  process.exit(collections - first)
`

it("a process that needs much memory rests too", () => {
  const { status, stderr } = spawnSync(process.execPath, ["--input-type=module", "--eval", fullScript], {
    encoding: "utf8",
    timeout: 60_000,
  })
  expect([status, stderr]).toEqual([0, ""])
}, 70_000)
