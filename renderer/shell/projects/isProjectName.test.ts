// @vitest-environment node
import { vanteloProjectCreateInputSchema } from "@vantelo/contracts/projectChannels"
import { expect, it } from "vitest"
import { isProjectName } from "./isProjectName.ts"

it.each([
  "",
  "  ",
  " Q3 ",
  "x".repeat(120),
  "x".repeat(121),
  ` ${"x".repeat(120)} `,
  "a\tb",
  "a\u007f",
  "\n a",
  "😀".repeat(61),
])("judges %j as the contract does", (name) => {
  const { success } = vanteloProjectCreateInputSchema.safeParse({
    name,
    workflowType: "quick-generate",
    language: "en",
  })
  expect(isProjectName(name)).toBe(success)
})
