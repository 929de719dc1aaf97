import type { CalibrationElementChange } from "@vantelo/contracts/calibrationCommands"
import type { EditableSvgElement } from "@vantelo/contracts/slideEditing"

type Elements = readonly EditableSvgElement[]

const withLook = (element: EditableSvgElement, change: CalibrationElementChange): EditableSvgElement => {
  if (change.kind === "RESIZE") return { ...element, width: change.width, height: change.height }
  if (change.kind === "COLOR" && change.fill) return { ...element, fill: change.fill }
  return change.kind === "TEXT" && element.kind === "text" ? { ...element, text: change.value } : element
}

/** The elements of a slide as they will be, before the application has answered. */
export const expectedElements = (elements: Elements, change: CalibrationElementChange): Elements => {
  const changed = elements.find(({ id }) => id === change.elementId)
  // A chart or table moves and goes as a whole.
  const goesAlong = (element: EditableSvgElement) =>
    element === changed || (element.partOf !== undefined && element.partOf === changed?.partOf)
  if (change.kind === "DELETE") return elements.filter((element) => !goesAlong(element))
  if (change.kind !== "MOVE") return elements.map((each) => (each === changed ? withLook(each, change) : each))
  const { dx, dy } = change
  return elements.map((each) => (goesAlong(each) ? { ...each, x: each.x + dx, y: each.y + dy } : each))
}
