import type { EditableSlideDocument, EditableSvgElement } from "@vantelo/contracts/slideEditing"

type Text = Extract<EditableSvgElement, { kind: "text" }>

/** What is longer is a paragraph, unless the page calls it its title. */
const longest = 140
const longestInRecord = 500
const smallest = 18
/** The share of a slide in which headings stand; a cover has its own further down. */
const head = 0.3

const isNamedTitle = ({ id }: Text) => /^(?:page|slide|main)?[-_]?(?:title|heading|headline)(?:[-_]text)?$/i.test(id)

/** A large number is a figure, unless the page calls it its title, as it may "Q1 '26". */
const saysSomething = (element: Text) =>
  element.fontSize >= smallest && (isNamedTitle(element) ? /[\p{L}\p{N}]/u : /\p{L}\s*\p{L}/u).test(element.text)

const largest = (texts: readonly Text[]) => texts.toSorted((one, other) => other.fontSize - one.fontSize)[0]

/** What people call a slide that no outline has named: the words that stand out on it. */
export const slideTitle = ({
  canvas,
  elements,
}: Pick<EditableSlideDocument, "canvas" | "elements">): string | undefined => {
  const texts = elements.filter((element) => element.kind === "text").filter(saysSomething)
  const short = texts.filter(({ text }) => text.length <= longest)
  const above = short.filter(({ y, height }) => y + height / 2 < head * canvas.height)
  const title = texts.find(isNamedTitle) ?? largest(above) ?? largest(short)
  return title?.text.trim().replaceAll(/\s+/g, " ").slice(0, longestInRecord).trim()
}
