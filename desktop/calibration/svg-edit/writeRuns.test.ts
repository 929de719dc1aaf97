import { expect, it } from "vitest"
import { parseSvg, withDescendants } from "../../runtime/svg/SvgDocument.ts"
import { textsIn } from "./textLines.ts"
import { writeRuns } from "./writeRuns.ts"

it("takes the words between two emoji away and leaves the second whole, also where their looks differ", () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg"><text><tspan>Plan 👍</tspan> or 👎 now</text></svg>'
  const [, text] = withDescendants(parseSvg(svg).documentElement!)
  const runs = textsIn(text!)
  writeRuns(runs, "Plan 👎 now")
  expect(runs.map(({ data }) => data)).toEqual(["Plan ", "👎 now"])
})
