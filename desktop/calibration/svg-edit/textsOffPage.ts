import type { EditableSlideDocument, EditableSvgElement } from "@vantelo/contracts/slideEditing"
import type { Box } from "./Matrix.ts"

/** As a share of the page's width: how far a text may reach beyond the page, as far as estimates can tell. */
const tolerated = 0.02

/** In font sizes: the room above capital letters and below the line, of which nobody sees anything. */
const [above, below] = [0.28, 0.2]

/** What is seen of a text. */
export const lettersIn = ({ x, y, width, height }: Box, fontSize: number): Box => ({
  x,
  y: y + above * fontSize,
  width,
  height: height - (above + below) * fontSize,
})

type Text = Extract<EditableSvgElement, { kind: "text" }>

/** Texts that run off the page. No deck with one is exported. */
export const textsOffPage = ({
  canvas,
  elements,
}: Pick<EditableSlideDocument, "canvas" | "elements">): readonly Text[] =>
  elements.filter((element): element is Text => {
    if (element.kind !== "text" || element.text === "" || element.opacity === 0) return false
    const { x, y, width, height } = lettersIn(element, element.fontSize)
    const beyond = Math.max(-x, x + width - canvas.width, -y, y + height - canvas.height)
    return beyond > tolerated * canvas.width
  })
