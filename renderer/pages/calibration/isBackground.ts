import type { EditableSlideDocument, EditableSvgElement } from "@vantelo/contracts/slideEditing"

/** Whether the element is the paper that everything else stands on: a shape over the whole slide. */
export const isBackground = (
  { kind, x, y, width, height }: EditableSvgElement,
  canvas: EditableSlideDocument["canvas"],
): boolean => kind === "shape" && x <= 1 && y <= 1 && x + width >= canvas.width - 1 && y + height >= canvas.height - 1
