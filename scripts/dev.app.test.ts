import { globSync, mkdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest"
import { press, writeBrief } from "../desktop/testing/deckSteps.ts"
import { until } from "../desktop/testing/until.ts"
import { RunningVantelo } from "../desktop/testing/RunningVantelo.ts"
import { root } from "./step.ts"

let vantelo: RunningVantelo
beforeAll(async () => {
  vantelo = new RunningVantelo({ script: "scripts/dev.ts" })
  // On a busy machine the server needs long to translate all sources of the page.
  await vantelo.page()
}, 180_000)
afterAll(() => vantelo[Symbol.asyncDispose]())

// Again, because others may change a source meanwhile for which the page has to load anew.
test("while pages are being written, a changed style shows without a reload", { retry: 2 }, async () => {
  // A source of its own: others may be working on the real ones.
  const style = join(root, ".cache", `hot-${process.pid}.css`)
  const write = (color: string) => writeFileSync(style, `body { outline-color: ${color} }`)
  mkdirSync(join(root, ".cache"), { recursive: true })
  write("rgb(1, 2, 3)")
  onTestFinished(() => rmSync(style))

  const page = await vantelo.page()
  const color = () => page.evaluate<string>("getComputedStyle(document.body).outlineColor")
  await page.evaluate(`import("/@fs${style}").then(() => { document.body.dataset.kept = "yes" })`)
  await until(async () => (await color()) === "rgb(1, 2, 3)")
  write("rgb(4, 5, 6)")
  await until(async () => (await color()) === "rgb(4, 5, 6)")
  expect(await page.evaluate("document.body.dataset.kept")).toBe("yes")
  // The content policy got in the way of nothing.
  expect(vantelo.log("renderer")).not.toMatch(/content security policy/i)
})

test("without a key, a scripted model draws the decks", async () => {
  const page = await vantelo.page()
  await writeBrief(page, "潮汐", "海水为什么会回来。月亮的引力：两处隆起；每天两次")
  await press(page, "Generate deck")
  await press(page, "Review slides")
  await page.getByText("All changes saved").waitFor()
  const drawn = globSync("projects/*/svg_output/*.svg", { cwd: vantelo.userData }).map((name) => vantelo.file(name))
  expect(drawn.join()).toContain("两处隆起")
})
