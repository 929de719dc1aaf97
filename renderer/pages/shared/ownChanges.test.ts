import { expect, it } from "vitest"
import { isMissing } from "./ownChanges.ts"

/** Slides of a deck by their numbers, each with its text. */
const planOf = (slides: string) => slides.split(" ").map(([number, text]) => ({ sourceSlide: Number(number), text }))

it.each([
  ["a text, when a slide that says the same was moved to its place", "1x 2y", "1y 2y", "2y 1x", true],
  ["the removal of a slide, when another one was removed elsewhere", "1x 2x 3x", "1x 2x", "1x 3x", true],
  ["a text on one of two copies, when they were exchanged elsewhere", "1x 1y 2z", "1y 1y 2z", "1y 1x 2z", true],
  ["nothing, when slides were moved only elsewhere", "1x 2y", "1x 2y", "2y 1x", false],
  ["nothing, when both have moved the same slide", "1x 2y 3z", "2y 1x 3z", "2y 1x 3a", false],
])("misses %s", (_, before, own, stored, expected) => {
  expect(isMissing(planOf(before), planOf(own), planOf(stored))).toBe(expected)
})
