import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Page } from "playwright-core"
import type { Benchmark, Measurement } from "../bench/Benchmark.ts"
import { addPhotographDeck } from "./testing/photographDeck.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"

type Deck = Awaited<ReturnType<typeof addPhotographDeck>>

/** Opens a deck of forty photographs for its last changes. */
const inCalibration = async (measure: (page: Page, deck: Deck) => Promise<Measurement>) => {
  const home = mkdtempSync(join(tmpdir(), "calibration-bench-"))
  try {
    const deck = await addPhotographDeck(home, 40)
    await using vantelo = new RunningVantelo({ home })
    const page = await vantelo.page()
    page.setDefaultTimeout(120_000)
    await page.getByText("Photographs").first().click()
    await page.getByRole("button", { name: "Review slides" }).click()
    await page.getByRole("button", { name: "Text" }).first().focus()
    return await measure(page, deck)
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }
}

/** The median time in which the page draws what an action changes, beside that of a frame without one. */
const untilDrawn = (page: Page, act: string) =>
  page.evaluate<Measurement>(`(async () => {
    const frame = async (act) => {
      await new Promise(requestAnimationFrame)
      const begin = performance.now()
      const isDone = act()
      do await new Promise(requestAnimationFrame)
      while (!isDone())
      return performance.now() - begin
    }
    const median = (times) => times.sort((a, b) => a - b)[times.length >> 1]
    const act = ${act}
    const costs = [], yardsticks = []
    for (let run = 0; run < 15; run++) {
      yardsticks.push(await frame(() => () => true))
      costs.push(await frame(() => act(run)))
      await new Promise((later) => setTimeout(later, 500))
    }
    return { cost: median(costs), yardstick: median(yardsticks) }
  })()`)

const moveElement = `() => {
  const target = document.activeElement, before = target.dataset.x
  const press = (type) => target.dispatchEvent(new KeyboardEvent(type, { key: "ArrowRight", bubbles: true, cancelable: true }))
  press("keydown")
  press("keyup")
  return () => target.dataset.x !== before
}`

const turnPage = `(run) => {
  const picture = () => document.querySelector(".canvas > img")?.src, before = picture()
  document.querySelectorAll(".strip__page")[run + 1].click()
  return () => picture() && picture() !== before
}`

/** What the window is sent for a change of the page in view, of which it lacks the preview. */
const sizeOfAnswer = async (page: Page, { projectId, photographSize }: Deck): Promise<Measurement> => {
  const cost = await page.evaluate<number>(`(async () => {
    const load = async (knownPreviews) =>
      (await api.vanteloWorkspaces.loadCalibration({ projectId: "${projectId}", knownPreviews })).data
    const { previews } = await load([])
    return JSON.stringify(await load(Object.keys(previews).slice(1))).length / 1000
  })()`)
  return { cost, yardstick: photographSize / 1000, unit: "kB" }
}

export const benchmarks: Benchmark[] = [
  {
    name: "from a key to the moved element, in a deck of 40 photographs",
    yardstick: "a frame in which nothing happens",
    limit: 2.5,
    measure: () => inCalibration((page) => untilDrawn(page, moveElement)),
  },
  {
    name: "from a click to the picture of another page, in a deck of 40 photographs",
    yardstick: "a frame in which nothing happens",
    limit: 10,
    measure: () => inCalibration((page) => untilDrawn(page, turnPage)),
  },
  {
    name: "what the window is sent after a change of one page",
    yardstick: "the photograph on the page",
    limit: 0.5,
    measure: () => inCalibration(sizeOfAnswer),
  },
]
