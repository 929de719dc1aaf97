/** Attributes that the texts of these checks look up are written as models write them: a name, "=", and a quoted value. */
export const attributeOf = (attributes: string, name: string): string | undefined =>
  new RegExp(`(?:^|\\s)${name}\\s*=\\s*(?:"([^"]+)"|'([^']+)')`, "i").exec(attributes)?.slice(1).find(Boolean)

export const APPROVED_REFERENCE =
  /\b(?:href|src)\s*=\s*(["'])\.\.\/(?:images|icons\/imported)\/(asset-\d{3})\.(?:png|jpe?g|webp|svg)\1/gi

const rules: readonly (readonly [message: string, isBroken: (svg: string) => boolean])[] = [
  ["Template SVG contains an unsafe XML declaration", (svg) => /<!(?:DOCTYPE|ENTITY)/i.test(svg)],
  [
    "Template page must be a complete SVG",
    (svg) => !/^<svg[\s>][^]*<\/svg>$/i.test(svg.trim().replace(/^<\?xml[^]*?\?>\s*/i, "")),
  ],
  ["Template SVG requires a viewBox", (svg) => !/\sviewBox\s*=\s*(?:"[^"]+"|'[^']+')/i.test(svg)],
  [
    "Template SVG contains executable or embedded content",
    (svg) => /<(?:[\w-]+:)?(?:script|foreignObject|iframe|object|embed|audio|video)\b/i.test(svg),
  ],
  ["Template SVG contains an event handler", (svg) => /[\s"'/]on[a-z]+\s*=/i.test(withoutWords(svg))],
  [
    "Template SVG contains an external or executable reference",
    (svg) =>
      /\b(?:href|src)\s*=\s*["']\s*(?:https?:|file:|javascript:|data:\s*(?:text\/html|application\/xhtml))/i.test(svg),
  ],
  [
    "Template SVG contains an unsafe reference",
    (svg) => {
      const others = svg.replaceAll(APPROVED_REFERENCE, "")
      return /\.\.[/\\]|url\(\s*["']?\s*(?:https?:|file:|javascript:)/i.test(others)
    },
  ],
]

/** What stands between the tags, such as "turn on = start". */
const withoutWords = (svg: string) => svg.replaceAll(/>[^<]*</g, "><")

/** Refuses a page that could do more than show something. */
export const assertSafeTemplateSvg = (svg: string): void => {
  const broken = rules.find(([, isBroken]) => isBroken(svg))
  if (broken) throw new Error(broken[0])
}
