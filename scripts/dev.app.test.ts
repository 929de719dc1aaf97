import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { until } from "../desktop/testing/until.ts"
import { RunningVantelo } from "../desktop/testing/RunningVantelo.ts"
import { root } from "./step.ts"

test("while pages are being written, a changed style shows without a reload", async () => {
  // A source of its own: others may be working on the real ones.
  const style = join(root, ".cache", `hot-${process.pid}.css`)
  const write = (color: string) => writeFileSync(style, `body { outline-color: ${color} }`)
  mkdirSync(join(root, ".cache"), { recursive: true })
  write("rgb(1, 2, 3)")
  onTestFinished(() => rmSync(style))

  await using vantelo = new RunningVantelo({ script: "scripts/dev.ts" })
  const page = await vantelo.page()
  const color = () => page.evaluate<string>("getComputedStyle(document.body).outlineColor")
  await page.evaluate(`import("/@fs${style}").then(() => { document.body.dataset.kept = "yes" })`)
  expect(await color()).toBe("rgb(1, 2, 3)")
  write("rgb(4, 5, 6)")
  await until(async () => (await color()) === "rgb(4, 5, 6)")
  expect(await page.evaluate("document.body.dataset.kept")).toBe("yes")
  // The content policy got in the way of nothing.
  expect(vantelo.log("renderer")).not.toMatch(/ error | warn /)
})
