import type { EditableSvgElement } from "./slideEditing.ts"

/** Whether words go with an element that is deleted: its own, or those of the chart or table to which it belongs. */
export const takesWordsAlong = (deleted: EditableSvgElement, elements: readonly EditableSvgElement[]): boolean => {
  const { id, partOf } = deleted
  return elements.some((each) => each.kind === "text" && (each.id === id || (partOf && each.partOf === partOf)))
}
