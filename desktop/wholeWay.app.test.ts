import { expect, test } from "vitest"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { exportDeck, press, slidesOf, writeBrief } from "./testing/deckSteps.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"

test("a user writes a brief, mends a title on the finished slides, and finds both in the file", async () => {
  await using model = await ScriptedModel.open(presentationScript, { key: "secret" })
  await using vantelo = new RunningVantelo({ model: model.baseURL })
  const page = await vantelo.page()

  await writeBrief(page, "Tides", "Why the sea comes back")
  await press(page, "Generate deck")
  await press(page, "Review slides")
  await press(page, "Text")
  await page.getByRole("textbox", { name: "Text" }).fill("Tides & moon")

  await page.getByLabel("What should change?").fill("The moon pulls")
  await press(page, "Whole deck")
  await press(page, "Propose a change")
  await press(page, "Accept")
  await page.getByText("Accepted", { exact: true }).waitFor()
  // On any slide one step leads back, and one forth.
  await page.locator(".strip__page").nth(1).click()
  await press(page, "Undo")
  await press(page, "Redo")

  const file = await exportDeck(vantelo, page)
  await page.getByText("The PowerPoint file was exported to the selected location.").waitFor()
  expect(slidesOf(file)).toContain("The moon pulls")
  expect(slidesOf(file)).toContain("Why the sea comes back")
}, 240_000)
