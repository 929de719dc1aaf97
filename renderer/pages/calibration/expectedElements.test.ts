import { expect, it } from "vitest"
import type { EditableSvgElement } from "@vantelo/contracts/slideEditing"
import { expectedElements } from "./expectedElements.ts"

const shape = (id: string, partOf?: number): EditableSvgElement => ({
  id,
  kind: "shape",
  x: 0,
  y: 0,
  width: 9,
  height: 9,
  ...(partOf !== undefined && { partOf }),
})

it("moves and removes a chart with all its parts, and paints the one that is selected", () => {
  const elements = [shape("paper"), shape("bar-1", 1), shape("bar-2", 1), shape("cell", 2)]
  const moved = expectedElements(elements, { kind: "MOVE", elementId: "bar-1", dx: 5, dy: 0 })
  expect(moved.map(({ x }) => x)).toEqual([0, 5, 5, 0])
  const left = expectedElements(elements, { kind: "DELETE", elementId: "bar-2" })
  expect(left.map(({ id }) => id)).toEqual(["paper", "cell"])
  const painted = expectedElements(elements, { kind: "COLOR", elementId: "bar-1", fill: "#112233" })
  expect(painted.map(({ fill }) => fill)).toEqual([undefined, "#112233", undefined, undefined])
})
