/** For each font that decks name, those of the same widths that other systems have. */
const alike: ReadonlyMap<string, string> = new Map([
  ["arial", "Liberation Sans, Arimo, Nimbus Sans"],
  ["helvetica", "Liberation Sans, Arimo, Nimbus Sans"],
  ["times new roman", "Liberation Serif, Tinos, Nimbus Roman"],
  ["courier new", "Liberation Mono, Cousine, Nimbus Mono PS"],
  ["calibri", "Carlito"],
  ["cambria", "Caladea"],
  ["georgia", "Gelasio"],
])

const nameOf = (family: string) =>
  family
    .replaceAll(/'|&quot;|&apos;/g, "")
    .trim()
    .toLowerCase()

/** The fonts, each followed by those that may take its place. */
export const alikeFonts = (families: readonly string[]): string[] =>
  families.flatMap((family) => [family.trim(), ...(alike.get(nameOf(family))?.split(", ") ?? [])])

/** What a browser takes by itself has serifs, which is right for these. */
const isSettled = /serif|mono|courier|times|georgia|cambria|garamond|palatino|antiqua|song|simsun|kaiti/i

/**
 * A page as windows show it. Where a machine lacks a font, the browser takes just any: letters look different than in the
 * deck, and lines run off the slide that have room there.
 */
export const withAlikeFonts = (svg: string): string =>
  svg.replaceAll(/font-family="([^"]*)"/g, (_, names: string) => {
    const families = alikeFonts(names.split(","))
    return `font-family="${[...families, ...(isSettled.test(names) ? [] : ["sans-serif"])].join(", ")}"`
  })
