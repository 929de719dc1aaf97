import { nativeFillPlanSlideMode } from "@vantelo/contracts/nativeFillPlanSlideMode"
import { expect, it } from "vitest"
import { exampleNativeFillStates } from "../../testing/exampleNativeFill.ts"
import { rebindSlide } from "./nativeFillPlan.ts"

it("leaves speaker notes as they are on a page that takes another slide, and tells where they go", () => {
  const { plan, library } = exampleNativeFillStates().plan
  const other = rebindSlide({ ...plan!.slides[0]!, notes: "" }, library!.slides[5]!)
  expect(nativeFillPlanSlideMode(other, library)).toBe("referenced")
  expect(nativeFillPlanSlideMode({ ...other, notes: "" }, library)).toBe("edited")
})
