import { globSync } from "node:fs"
import { expect, test } from "vitest"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { exportDeck, press, slidesOf, told, writeBrief } from "./testing/deckSteps.ts"
import { hesitating } from "./testing/hesitating.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"
import { until } from "./testing/until.ts"

/** What would still be there after a kill. */
const draftsOf = (vantelo: RunningVantelo) =>
  globSync("drafts.sqlite*", { cwd: vantelo.userData })
    .map((name) => vantelo.file(name))
    .join("")

test("a deck gets finished although the application is killed, the network goes and the model falls silent", async () => {
  const places = ["vantelo_save_page2", "vantelo_save_page3", "vantelo_run_quality_check"]
  const { script, silences } = hesitating(...places)
  const model = await ScriptedModel.open(script, { key: "secret" })
  await using first = new RunningVantelo({ model: model.baseURL })
  await writeBrief(await first.page(), "Tides", "Why the sea comes back")
  await until(() => draftsOf(first).includes("Why the sea comes back"))

  await using second = await first.killed()
  let page = await second.page()
  expect(await page.getByLabel("Brief").inputValue()).toBe("Why the sea comes back")
  await press(page, "Generate deck")

  await silences[0]
  await model.close()
  await told(page, "Waiting for the model")
  await using again = await ScriptedModel.open(script, { key: "secret", port: Number(new URL(model.baseURL).port) })

  await silences[1]
  await press(page, "Stop")
  await told(page, "Stopped", "Finished slides are kept. Start again to go on with the next one.")
  await press(page, "Generate deck")

  await silences[2]
  await using third = await second.killed()
  page = await third.page()
  await told(page, "Generation was interrupted", "what is finished stays")
  await press(page, "Projects")
  await told(page, "Waiting for you")
  await page.getByRole("button", { name: /^Tides/ }).click()
  await press(page, "Try again")
  await press(page, "Review slides")
  const file = await exportDeck(third, page)
  await told(page, "The PowerPoint file was exported to the selected location.")
  expect(slidesOf(file)).toContain("Why the sea comes back")
  expect(again.requests.length).toBeGreaterThan(0)
}, 300_000)
