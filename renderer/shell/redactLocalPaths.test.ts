// @vitest-environment node
import { expect, it } from "vitest"
import { createRendererFailureReport } from "./createRendererFailureReport.ts"
import { redactLocalPaths } from "./redactLocalPaths.ts"

it.each([
  ["open C:\\Users\\jane\\deck.pptx failed twice", "open <path> failed twice"],
  ["open C:\\Users\\Jane Doe\\My decks\\a.pptx failed", "open <path> failed"],
  ["open 'C:\\Users\\Jane Doe' failed", "open '<path> failed"],
  ["from C:\\a.txt to D:\\b.txt", "from <path> to <path>"],
  ["at file:///Users/jane/app.js:3:1, line 3", "at file://<path> line 3"],
  ["/home/jane doe/a b/deck.pptx is missing", "<path> is missing"],
  ["/users/jane and /usr/lib and /tmp/ stay", "/users/jane and /usr/lib and /tmp/ stay"],
])("makes %j safe to log", (text, redacted) => {
  expect(redactLocalPaths(text)).toBe(redacted)
})

it("cuts a long message after it has been redacted", () => {
  const { error } = createRendererFailureReport(new Error(`/tmp/${"x".repeat(3000)} ${"y".repeat(3000)}`))
  expect(error).toHaveLength(2000)
  expect(error.startsWith("Error: <path> yyy")).toBe(true)
})
