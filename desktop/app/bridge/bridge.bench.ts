import { chromium } from "playwright-core"
import { build, type Rolldown } from "vite"
import type { Benchmark } from "../../../bench/Benchmark.ts"
import { findBrowser } from "../../host/chromium/findBrowser.ts"

const bridgeScript = async () => {
  const configFile = `${import.meta.dirname}/vite.config.ts`
  const result = await build({ configFile, logLevel: "error", build: { write: false } })
  const [{ output }] = result as [Rolldown.RolldownOutput]
  return output[0].code
}

/** In a browser of its own, since one that has seen a script reads it faster the next time. */
const timeInPage = async (script: string) => {
  const browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    const page = await browser.newPage()
    return await page.evaluate((text) => {
      const host = { publish: () => {}, on: () => {} }
      Object.assign(globalThis, { host })
      const start = performance.now()
      // oxlint-disable-next-line no-eval -- the text is our own
      globalThis.eval(text)
      return performance.now() - start
    }, script)
  } finally {
    await browser.close()
  }
}

export const benchmarks: Benchmark[] = [
  {
    name: "the bridge, before the scripts of a page",
    yardstick: "reading its text and running nothing of it",
    limit: 4,
    measure: async () => {
      const script = await bridgeScript()
      const times = { cost: [] as number[], yardstick: [] as number[] }
      for (let run = 0; run < 7; run++) {
        times.cost.push(await timeInPage(`(() => { ${script}\n})()`))
        times.yardstick.push(await timeInPage(`function never() { ${script}\n}`))
      }
      // Whatever else runs on the machine only adds.
      return { cost: Math.min(...times.cost), yardstick: Math.min(...times.yardstick) }
    },
  },
]
