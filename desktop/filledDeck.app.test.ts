/*
 * Drives the running application through filling a deck of thirty slides from a document of ten
 * chapters, with a scripted model giving the answers. The engine is killed during planning and the
 * whole application during the export, after which a second instance finishes the work. At the end
 * the saved slides are compared with those of the original deck.
 */
import { rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test, vi } from "vitest"
import type { Conversation } from "../engine/testing/conversation.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { heldPython } from "./testing/heldPython.ts"
import { nameFile, press, told } from "./testing/deckSteps.ts"
import { readSlides, writeOwnDeck } from "./testing/ownDeck.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"
import { temporaryFolder } from "./testing/temporaryFolder.ts"
import { until } from "./testing/until.ts"

/**
 * Each chapter has a number of its own, 4700 plus its index, so that a figure on a slide can be
 * traced back to its chapter.
 */
const chapters = Array.from(
  { length: 10 },
  (_, index) => `# Chapter ${index + 1}\n\n${`The harbour had ${4700 + index} ships. `.repeat(80)}`,
)

test("thirty slides get what ten pages say, although engine and application die on the way", async () => {
  using folder = temporaryFolder({ holding: "", "Next year.md": chapters.join("\n\n") })
  const holding = join(folder.path, "holding")
  const python = join(folder.path, "python3")
  writeFileSync(python, heldPython(holding), { mode: 0o755 })
  const deck = join(folder.path, "Our year.pptx")
  writeOwnDeck(deck, 30)

  let isKilled = false
  // The flag lets only the first planning request kill the engine, so the second press of "Plan
  // the slides" gets through. `killEngine` is declared further down, which works because no
  // conversation starts before the page is used.
  const killWhilePlanning = (conversation: Conversation) => {
    if (conversation.tools.includes("vantelo_save_fill_plan") && !isKilled) killEngine()
    return presentationScript(conversation)
  }
  await using model = await ScriptedModel.open(killWhilePlanning, { key: "secret" })
  vi.stubEnv("VANTELO_PYTHON_PATH", python)
  await using first = new RunningVantelo({ model: model.baseURL })
  const killEngine = () => {
    isKilled = true
    for (const id of first.processes("sidecar.ts")) process.kill(id, "SIGKILL")
  }

  const page = await first.page()
  await press(page, "New project")
  await page.getByLabel("Name").fill("Harbour")
  await page.getByRole("radio", { name: "An existing deck" }).check()
  await page.getByRole("radio", { name: "Fill with new content" }).check()
  await press(page, "Choose the deck")
  await told(page, "Which deck, and what goes into it?")
  await nameFile(page, "Choose the deck", deck)
  await told(page, "Choose another")
  await nameFile(page, "Add documents", join(folder.path, "Next year.md"))
  await press(page, "Plan the slides")
  await told(page, "The deck couldn’t be filled")
  await press(page, "Plan the slides")
  await told(page, "This is how your content lands on the slides")

  // The second slide first, the first one twice, and no third one.
  await press(page, "Move down")
  // Positions count from zero. After the move the order is 2, 1, 3, 4; duplicating the second
  // entry makes it 2, 1, 1, 3, 4, and removing the fourth leaves 2, 1, 1, 4. The total stays at
  // thirty.
  await page.getByRole("button", { name: "Duplicate" }).nth(1).click()
  await page.getByRole("button", { name: "Remove" }).nth(3).click()
  // The documents have nothing for the old tables.
  await page.getByLabel("That’s fine").check()
  await press(page, "Save and check")
  await press(page, "Fill the deck")
  // The kill has to hit a running export, so the process must be there first.
  await until(() => first.processes("svg_to_pptx").length > 0)
  // Awaited only after `holding` is deleted.
  const restart = first.killed()
  // What the application had started lives on until its work is done.
  rmSync(holding)
  await using second = await restart
  vi.unstubAllEnvs()

  const again = await second.page()
  await told(again, "Nothing is lost: go on from here.")
  await press(again, "Fill the deck")
  const saved = join(folder.path, "Our next year.pptx")
  await nameFile(again, "Save the deck", saved)
  await told(again, "Saved. You can save further copies at any time.")

  const [old, filled] = [readSlides(deck), readSlides(saved)]
  expect(filled).toHaveLength(30)
  expect(filled.slice(0, 4).map(({ xml }) => /Chapter \d+/.exec(xml)?.[0])).toEqual([
    "Chapter 2",
    "Chapter 1",
    "Chapter 1",
    "Chapter 4",
  ])
  // 4701 belongs to chapter 2, which now comes first, so its chart data was filled too.
  expect(filled[0]!.workbooks.join()).toContain("4701")
  // Ten chapters reach no further than the tenth slide. One copy and one removal cancel out, so
  // the later slides keep their positions and must be unchanged.
  expect(filled.slice(10).map(({ xml }) => xml)).toEqual(old.slice(10).map(({ xml }) => xml))
}, 240_000)
