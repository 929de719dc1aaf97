import { expect, it } from "vitest"
import { TextWidths } from "./TextWidths.ts"

it.each(["Geschäftsführung", "Tiếng Việt", "❤ für Zoë"])(
  "measures %s alike, however a Mac or a phone writes it",
  (words) => {
    const widths = new TextWidths({ characters: "", families: {} })
    const widthOf = (text: string) => widths.of(text, { families: "Arial", size: 20, bold: false })
    const written = words.normalize("NFD").replace("❤", "❤\ufe0f")
    expect(widthOf(`\u200f${written}\u200b`)).toBe(widthOf(words))
  },
)
