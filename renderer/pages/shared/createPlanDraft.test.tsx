import { renderHook } from "@solidjs/testing-library"
import { createSignal, flush } from "solid-js"
import { expect, it, vi } from "vitest"
import { createExampleBridge } from "../../testing/exampleBridge.ts"
import { settled } from "../../testing/openPage.tsx"
import { createPlanDraft } from "./createPlanDraft.ts"
import { withOwnSlides } from "./ownChanges.ts"

/** The slides by their ids, each with its title. */
const planOf = (titles: string) => titles.split(" ").map((title) => ({ id: title[0], title: title.replace("_", " ") }))

it.each([
  ["on other slides, and keeps both", "a1 b c", "a b2 c", "a1 b2 c", false],
  ["on the same slide", "a1 b c", "a2 b c", "a2 b c", true],
  ["on the same slide and another", "a1 b1 c", "a2 b c", "a2 b1 c", true],
  ["alone", "a b c", "a2 b c", "a2 b c", false],
  ["after slides were moved here", "b a c", "a2 b c", "a2 b c", true],
  ["after a slide was added here", "a b c d", "a2 b c", "a2 b c", true],
  ["and has fewer slides", "a1 b c", "a b", "a b", true],
  ["and has the same to say", "a1 b c", "a1 b c", "a1 b c", false],
  ["and stores it without blanks, as this window's own save does", "a1_ b_ c", "a1 b c", "a1 b c", false],
])("takes the plan that was changed elsewhere %s", async (_, own, other, expected, isReplaced) => {
  vi.stubGlobal("api", createExampleBridge())
  const [stored, setStored] = createSignal(planOf("a b c"))
  const { result } = renderHook(() =>
    createPlanDraft("project-01", stored, (...plans) => [...withOwnSlides(...plans, ({ id }) => id)]),
  )
  await settled()
  if (own !== "a b c") result.change(planOf(own))
  setStored(planOf(other))
  flush()
  await settled()
  expect([result.draft(), result.replaced()]).toEqual([planOf(expected), isReplaced])
  expect(result.dirty()).toBe(expected !== other)
  result.change(planOf("a3 b c"))
  expect(result.replaced()).toBe(false)
})
