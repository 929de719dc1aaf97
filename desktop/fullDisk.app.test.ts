/*
 * Fills a small disk twice, first while the model is making a deck and then while text is being
 * edited, and frees it again each time. Both times the user is told, nothing typed is lost, and
 * the work goes on to an exported file.
 */
import type { Page } from "playwright-core"
import { expect, test } from "vitest"
import type { Conversation } from "../engine/testing/conversation.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { exportDeck, press, slidesOf, told, writeBrief } from "./testing/deckSteps.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"
import { canHaveSmallDisk, smallDisk } from "./testing/smallDisk.ts"

/**
 * Turns a text that doesn't appear within five seconds into false instead of a failure.
 */
const isTold = (page: Page, text: string) =>
  page
    .getByText(text)
    .first()
    .waitFor({ timeout: 5000 })
    .then(
      () => true,
      () => false,
    )

const options = { skip: !canHaveSmallDisk(), timeout: 240_000 }

test(
  "a deck that is made, and words that are typed on it, wait until a full disk has room again",
  options,
  async () => {
    using disk = smallDisk()
    let isFilled = false
    const fillAmongPages = (conversation: Conversation) => {
      // Fills the disk once, when a conversation first holds two results. The flag keeps the
      // requests after "Try again" from filling it anew.
      if (!isFilled && conversation.results.length === 2) disk.fill()
      isFilled ||= conversation.results.length === 2
      return presentationScript(conversation)
    }
    await using model = await ScriptedModel.open(fillAmongPages, { key: "secret" })
    await using vantelo = new RunningVantelo({ home: disk.home, model: model.baseURL })
    const page = await vantelo.page()
    await writeBrief(page, "Tides", "Why the sea comes back")
    await press(page, "Generate deck")
    await told(page, "The disk is full.")
    disk.free()
    await press(page, "Try again")
    await press(page, "Review slides")

    await press(page, "Text")
    const words = page.getByRole("textbox", { name: "Text" })
    let text = ""
    // What the application deletes meanwhile makes room again, so that the first words may still be saved.
    for (let attempt = 1; !(await isTold(page, "Not saved")); attempt++) {
      disk.fill()
      // The number makes each text differ from the last, so that every round has something new to
      // save.
      text = `Tides & moon ${attempt}`
      await words.fill(text)
    }
    await told(page, "Free some space, then save it again")
    // The words that couldn't be saved must still stand in the field.
    expect(await words.inputValue()).toBe(text)
    disk.free()
    await press(page, "Save again")
    await told(page, "Draft saved")
    const file = await exportDeck(vantelo, page)
    await told(page, "The PowerPoint file was exported to the selected location.")
    // Slides are XML, where the ampersand is escaped: "Tides & moon 1" is stored as "Tides &amp;
    // moon 1".
    expect(slidesOf(file)).toContain(text.replace("&", "&amp;"))
  },
)
