import { plainColor } from "../svg/svgColor.ts"

/** By what one recognises a template in the text of its pages and of what it says about design. */

/** Digits behind `url(` or in a link are the id of an element. */
const writtenColor =
  /(?<!url\(["']?|href=["'])#(?:[0-9a-f]{8}|[0-9a-f]{6}|[0-9a-f]{3,4})(?![\w-])|\b(?:rgb|hsl)a?\([^()]{1,80}\)/gi

/** How far red, green and blue of a grey may lie apart. */
const GREY_SPREAD = 12

/** The colours, greys left out. */
export const colorsOf = (text: string): ReadonlySet<string> => {
  const colors = [...text.matchAll(writtenColor)].map(([written]) =>
    (plainColor(written)?.color ?? written).toUpperCase(),
  )
  return new Set(colors.filter((color) => /^#[0-9A-F]{6}$/.test(color) && !isGrey(color)))
}

const isGrey = (color: string) => {
  const channels = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
  return Math.max(...channels) - Math.min(...channels) <= GREY_SPREAD
}

const family = `[ \\t]*(?:"[^"\\n;}]*"|'[^'\\n;}]*')[ \\t]*|[^"',;\\n}<>]+`
const writtenFonts = new RegExp(
  `(?:font-family\\s*=\\s*["']|font-family\\s*:|\\bfont\\w*\\s*:)((?:${family})(?:,(?:${family}))*)`,
  "gi",
)

const genericFamilies: ReadonlySet<string> = new Set([
  ...["serif", "sans-serif", "monospace", "cursive", "fantasy", "system-ui", "math", "emoji", "fangsong"],
  ...["ui-serif", "ui-sans-serif", "ui-monospace", "ui-rounded", "inherit", "initial", "unset"],
])

/** The names of fonts in small letters, generic ones left out. */
export const fonts = (text: string): ReadonlySet<string> => {
  const lists = [...text.replaceAll("&quot;", "'").matchAll(writtenFonts)].map(([, list = ""]) => list)
  const names = lists.flatMap((list) => list.split(",")).map(plainName)
  return new Set(names.filter((name) => name !== "" && !genericFamilies.has(name)))
}

const plainName = (name: string) =>
  name
    .trim()
    .replace(/^["']|["']$/g, "")
    .trim()
    .toLowerCase()

const tag = /<(\/?)([\w:]+)((?:[\s/][^<>]*)?)>/g
const reference = /\bhref\s*=\s*(?:"([^"]*)"|'([^']*)')/

/** The files of pictures. Those in a placeholder are there to be replaced and can be left out. */
export const picturesOf = (svg: string, { fixed = false } = {}): ReadonlySet<string> => {
  const pictures = new Set<string>()
  let openGroups = 0
  for (const [, closing, name, attributes = ""] of svg.matchAll(tag)) {
    if (name === "g" && !attributes.endsWith("/")) {
      if (closing) openGroups = Math.max(0, openGroups - 1)
      else if (openGroups > 0 || (fixed && attributes.includes("data-pptx-placeholder"))) openGroups++
    }
    const [, one, other] = (name === "image" && openGroups === 0 && reference.exec(attributes)) || []
    const file = (one ?? other ?? "data:").split(/[/\\]/)
    if (!file[0]?.startsWith("data:")) pictures.add(file.at(-1) ?? "")
  }
  return pictures
}
