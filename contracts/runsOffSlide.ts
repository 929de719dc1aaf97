import type { EditableSlideDocument, EditableSvgElement } from "./slideEditing.ts"

/** As a share of the slide's width: how far a text may reach beyond the slide, as far as estimates can tell. */
const tolerated = 0.02

/** In font sizes: the room above capital letters and below the line, of which nobody sees anything. */
const [above, below] = [0.28, 0.2]

type Box = Pick<EditableSvgElement, "x" | "y" | "width" | "height">

/** What is seen of a text. */
export const lettersIn = ({ x, y, width, height }: Box, fontSize: number): Box => ({
  x,
  y: y + above * fontSize,
  width,
  height: height - (above + below) * fontSize,
})

/** Whether the element is a text for which the export will refuse the deck. */
export const runsOffSlide = (element: EditableSvgElement, canvas: EditableSlideDocument["canvas"]): boolean => {
  if (element.kind !== "text" || element.text === "" || element.opacity === 0) return false
  const { x, y, width, height } = lettersIn(element, element.fontSize)
  return Math.max(-x, x + width - canvas.width, -y, y + height - canvas.height) > tolerated * canvas.width
}
