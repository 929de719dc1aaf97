/*
 * Checks the font lists that withAlikeFonts writes, on one text element per case. A row gives the
 * end of the test's name, the families before and the whole list expected after, so order counts
 * as well.
 */
import { expect, it } from "vitest"
import { withAlikeFonts } from "./withAlikeFonts.ts"

it.each([
  ["a font of the same widths", "Cambria", "Cambria, Caladea"],
  [
    "none in the place of the next one",
    "'Times New Roman', SimSun",
    "'Times New Roman', Liberation Serif, Tinos, Nimbus Roman, SimSun",
  ],
  ["a plain one, where browsers would take serifs", "Lato", "Lato, sans-serif"],
  ["a plain one behind all that are alike", "Calibri", "Calibri, Carlito, sans-serif"],
  ["nothing that the page names already", "Lato, monospace", "Lato, monospace"],
])("names for machines that lack those of the deck %s", (_, families, shown) => {
  const text = (names: string) => `<text font-family="${names}">a</text>`
  expect(withAlikeFonts(text(families))).toBe(text(shown))
})
