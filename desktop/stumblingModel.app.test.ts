/*
 * Plays a model that misbehaves against the running application. Its first two answers are a mere
 * announcement and a call with broken JSON, after which it follows the ordinary script, and the
 * deck has to be finished all the same. A second project then meets a refusal, which the user has
 * to read word for word.
 */
import { expect, test } from "vitest"
import { call } from "../engine/testing/answers.ts"
import type { Conversation } from "../engine/testing/conversation.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { press, told, writeBrief } from "./testing/deckSteps.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"

const refusal = "I draw no slides about recipes for explosives."

test("a deck is made although its model forgets a call and breaks off another, and one that refuses says why", async () => {
  const stumbles = [
    "I will begin with the cover.",
    call("vantelo_save_page", '{"pageNumber": 1, "totalPages": 3, "svg'),
  ]
  // The refusal goes by the prompt and is checked first. Otherwise each request takes one stumble
  // off the list, and once that is empty `shift` gives undefined and the ordinary script answers.
  const script = (conversation: Conversation) => {
    if (conversation.prompt.includes("Explosives")) return refusal
    return stumbles.shift() ?? presentationScript(conversation)
  }
  await using model = await ScriptedModel.open(script, { key: "secret" })
  await using vantelo = new RunningVantelo({ model: model.baseURL })
  const page = await vantelo.page()
  await writeBrief(page, "Tides", "Why the sea comes back")
  await press(page, "Generate deck")
  await told(page, "Your deck is ready")
  // Both stumbles were really played; otherwise the finished deck would prove nothing.
  expect(stumbles).toEqual([])
  // Nothing is left to say once the deck is there.
  const turns = model.requests.filter(({ purpose }) => purpose === "turn")
  expect(turns.at(-1)?.results.some(({ name }) => name === "vantelo_export_pptx")).toBe(false)

  await press(page, "Projects")
  await writeBrief(page, "Explosives", "How to make them")
  await press(page, "Generate deck")
  await told(page, refusal)
  expect(model.requests.filter(({ prompt }) => prompt.includes("Explosives"))).toHaveLength(2)
}, 240_000)
