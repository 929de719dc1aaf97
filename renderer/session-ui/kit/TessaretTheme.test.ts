// @vitest-environment node
import { expect, it } from "vitest"
import tokens from "../../styles/tokens.css?raw"
import { TessaretTheme } from "./TessaretTheme.ts"

it("colours code with variables that the page defines", () => {
  const used = new Set(JSON.stringify(TessaretTheme).match(/(?<=var\()--[\w-]+/g))
  const missing = [...used].filter((variable) => !tokens.includes(`${variable}:`))
  expect(used.size).toBeGreaterThan(20)
  expect(missing).toEqual([])
})
