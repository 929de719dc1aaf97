import { spawn } from "node:child_process"
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Readable, Writable } from "node:stream"
import type { Benchmark } from "../../bench/Benchmark.ts"
import { DevTools } from "./chromium/DevTools.ts"
import { findBrowser } from "./chromium/findBrowser.ts"
import { FixtureApplication } from "./fixture/FixtureApplication.ts"

const runs = 5

/** A window with its first frame, the time at which that was there, and how all of it ends. */
export interface Shown {
  readonly time: number
  readonly end: () => Promise<void>
}

/** Starts the browser with an empty page and nothing else, until the page has drawn a frame. */
export const showBlankPage = async (profile: string): Promise<Shown> => {
  const sandbox = process.getuid?.() === 0 ? ["--no-sandbox"] : []
  const values = ["--headless", "--remote-debugging-pipe", `--user-data-dir=${profile}`, ...sandbox, "about:blank"]
  const browser = spawn(findBrowser(), values, { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] })
  const [, , , commands, answers] = browser.stdio
  const devTools = new DevTools(commands as Writable, answers as Readable)
  const findPage = async () => {
    const { targetInfos } = await devTools.browser.send("Target.getTargets")
    return targetInfos.find(({ type }) => type === "page")
  }
  let target = await findPage()
  while (!target) target = await findPage()
  const page = await devTools.attach(target.targetId)
  const frame = "new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))"
  await page.send("Runtime.evaluate", { expression: frame, awaitPromise: true })
  return {
    time: Date.now(),
    async end() {
      const exited = new Promise((resolve) => browser.once("exit", resolve))
      void devTools.browser.send("Browser.close").catch(() => undefined)
      await exited
    },
  }
}

const showWindow = async (folder: string): Promise<Shown> => {
  const application = new FixtureApplication({ folder })
  await application.event("painted")
  return { time: Date.now(), end: () => application[Symbol.asyncDispose]() }
}

type Start = () => Promise<Shown>

/** The time of the start alone: what it started ends outside of it. */
const startTime = async (start: Start) => {
  const begin = Date.now()
  const { time, end } = await start()
  await end()
  return time - begin
}

const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[times.length >> 1] ?? 0

/** In turns, so that a busy moment of the machine meets both. */
export const compare = async (cost: Start, yardstick: Start) => {
  // The first start of each makes its profile, and doesn't count.
  const pairs = [[await startTime(cost), await startTime(yardstick)] as const].slice(1)
  while (pairs.length < runs) pairs.push([await startTime(cost), await startTime(yardstick)])
  return { cost: median(pairs.map(([time]) => time)), yardstick: median(pairs.map(([, time]) => time)) }
}

export const benchmarks: Benchmark[] = [
  {
    name: "from the start of an application to the first frame of its window",
    yardstick: "the bare browser showing a blank page",
    limit: 2,
    async measure() {
      const folder = mkdtempSync(join(tmpdir(), "host-bench-"))
      try {
        return await compare(
          () => showWindow(join(folder, "application")),
          () => showBlankPage(join(folder, "bare")),
        )
      } finally {
        rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
      }
    },
  },
]
