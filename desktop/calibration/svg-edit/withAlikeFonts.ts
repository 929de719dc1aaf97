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

/**
 * A page for its preview. Where a machine lacks a font, the browser takes just any, and lines run off the slide that have
 * room in the deck.
 */
export const withAlikeFonts = (svg: string): string =>
  svg.replaceAll(
    /font-family="([^"]*)"/g,
    (_, families: string) => `font-family="${alikeFonts(families.split(",")).join(", ")}"`,
  )
