import { execFileSync } from "node:child_process"
import { setTimeout as pause } from "node:timers/promises"
import type { Page } from "playwright-core"
import type { Benchmark } from "../bench/Benchmark.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"
import { until } from "./testing/until.ts"

/** Asks the application as its pages do. */
const ask = async (page: Page, operation: string, input: unknown) => {
  const answer = await page.evaluate(`api.${operation}(${JSON.stringify(input)})`)
  const { data } = answer as { data?: any }
  if (!data) throw new Error(`${operation}: ${JSON.stringify(answer)}`)
  return data
}

const makeDeck = async (page: Page) => {
  const { project } = await ask(page, "vanteloProjects.create", {
    name: "Tides",
    workflowType: "quick-generate",
    language: "en",
  })
  const order = { projectId: project.id, projectRevision: 0, prompt: "Tides", pageCount: 6 }
  await ask(page, "vanteloWorkspaces.startQuickGeneration", order)
  const isMade = async () => {
    const { quick } = await ask(page, "vanteloWorkspaces.loadQuickGeneration", project.id)
    return quick.activity.state === "completed"
  }
  await until(isMade, () => "The deck was not made", 120_000)
}

/** Of all processes, once they rest. */
const memoryOf = async (vantelo: RunningVantelo) => {
  await pause(4_000)
  const sizes = execFileSync("ps", ["-o", "rss=", "-p", vantelo.processes().join(",")], { encoding: "utf8" })
  return sizes
    .trim()
    .split("\n")
    .reduce((sum, size) => sum + Number(size), 0)
}

export const benchmarks: Benchmark[] = [
  {
    name: "memory of the application after ten decks",
    yardstick: "after two",
    limit: 1.08,
    async measure() {
      await using model = await ScriptedModel.open(presentationScript, { key: "secret" })
      await using vantelo = new RunningVantelo({ model: model.baseURL })
      const page = await vantelo.page()
      const memoryAfter = async (decks: number) => {
        for (let deck = 0; deck < decks; deck++) await makeDeck(page)
        return memoryOf(vantelo)
      }
      const yardstick = await memoryAfter(2)
      return { yardstick, cost: await memoryAfter(8), unit: "kB" }
    },
  },
]
