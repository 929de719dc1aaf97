import { join } from "node:path"
import { expect, test } from "vitest"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { nameFile, exportDeck, press, slidesOf, told } from "./testing/deckSteps.ts"
import { hesitating } from "./testing/hesitating.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"
import { writeOldDeck } from "./workflows/beautify/testing/oldDeck.ts"

test("an old deck gets its new look although engine and application end on the way, and nothing of it is lost", async () => {
  const { script, silences } = hesitating(
    "vantelo_save_page3",
    "vantelo_save_page5",
    "vantelo_save_page7",
    "vantelo_run_quality_check",
  )
  await using model = await ScriptedModel.open(script, { key: "secret" })
  await using first = new RunningVantelo({ model: model.baseURL })
  const old = join(first.home, "Old harbour.pptx")
  await writeOldDeck(old, 12)

  let page = await first.page()
  await press(page, "New project")
  await page.getByLabel("Name").fill("Harbour")
  await page.getByRole("radio", { name: "An existing deck" }).check()
  await page.getByRole("radio", { name: "Make it look better" }).check()
  await press(page, "Choose the deck")
  await nameFile(page, "Choose the deck", old)
  await press(page, "Read the deck")
  await told(page, "How should your slides look?")
  await press(page, "Draw the slides")

  await silences[0]
  for (const id of first.processes("sidecar.ts")) process.kill(id, "SIGKILL")
  await press(page, "Try again")
  await silences[1]
  await using second = await first.killed()
  await silences[2]
  await (await second.page()).close()
  await second.exited
  await using third = new RunningVantelo({ home: first.home, model: model.baseURL })
  await silences[3]
  await using fourth = await third.killed()
  page = await fourth.page()
  await press(page, "Review slides")
  const file = await exportDeck(fourth, page)
  await told(page, "The PowerPoint file was exported to the selected location.")
  const slides = slidesOf(file)
  for (const number of [1, 5, 9]) expect(slides).toContain(`Costs of plan ${number}`)
  expect(slidesOf(file, "ppt/charts/chart")).toContain("<c:legend>")
  expect(slides).not.toContain("<a:t>Cargo")
}, 300_000)
