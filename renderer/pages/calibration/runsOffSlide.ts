import type { EditableSlideDocument, EditableSvgElement } from "@vantelo/contracts/slideEditing"

/** The check before the export lets a text stand out by this share of the slide's width. */
const tolerated = 0.01

/** Whether the element is a text for which the export will refuse the deck. */
export const runsOffSlide = (
  { kind, x, y, width, height }: EditableSvgElement,
  canvas: EditableSlideDocument["canvas"],
): boolean =>
  kind === "text" && Math.max(-x, -y, x + width - canvas.width, y + height - canvas.height) > tolerated * canvas.width
