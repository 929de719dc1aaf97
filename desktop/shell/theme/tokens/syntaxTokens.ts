/*
 * Supplies the colours of code and markdown. One group is shared by all themes, and
 * chosenSyntaxTokens adds the other, either mixed from a palette or fixed for seeds. Some values
 * are references to CSS variables, which the browser resolves, while others are finished colours.
 */
import type { ThemeInk } from "../ThemeInk.ts"
import { neutralBorderTokens } from "./borderTokens.ts"
import { neutralTextTokens } from "./textTokens.ts"

/**
 * The references rely on the text tokens being set as CSS variables of the same names. In return
 * they follow an override of text-weak or text-base with no work in resolveThemeVariant.
 */
export const commonSyntaxTokens = ({ success, critical, amber, diffAdd, diffDelete, pick }: ThemeInk) => ({
  "syntax-comment": "var(--text-weak)",
  "syntax-regexp": "var(--text-base)",
  "syntax-operator": pick("var(--text-base)", "var(--text-weak)"),
  "syntax-variable": "var(--text-strong)",
  "syntax-punctuation": pick("var(--text-base)", "var(--text-weak)"),
  "syntax-object": "var(--text-strong)",
  "syntax-success": success(11),
  "syntax-warning": amber(11),
  "syntax-critical": critical(11),
  "syntax-diff-add": diffAdd(11),
  "syntax-diff-delete": diffDelete(11),
  "syntax-diff-unknown": "#ff0000",
})

/** Colours of code and markdown that a theme with a palette mixes, and one with seeds takes as they are. */
export const chosenSyntaxTokens = (ink: ThemeInk) => (ink.colors.compact ? mixed(ink) : fixed(ink))

/**
 * The keys of this object define the group: mixed is typed by them, so a name added here has to be
 * added there as well.
 */
const fixed = ({ pick }: ThemeInk) => ({
  "syntax-string": pick("#006656", "#00ceb9"),
  "syntax-keyword": "var(--text-weak)",
  "syntax-primitive": pick("#fb4804", "#ffba92"),
  "syntax-property": pick("#ed6dc8", "#ff9ae2"),
  "syntax-type": pick("#596600", "#ecf58c"),
  "syntax-constant": pick("#007b80", "#93e9f6"),
  "syntax-info": pick("#0092a8", "#93e9f6"),
  "markdown-heading": pick("#d68c27", "#9d7cd8"),
  "markdown-text": pick("#1a1a1a", "#eeeeee"),
  "markdown-link": pick("#3b7dd8", "#fab283"),
  "markdown-link-text": pick("#318795", "#56b6c2"),
  "markdown-code": pick("#3d9a57", "#7fd88f"),
  "markdown-block-quote": pick("#b0851f", "#e5c07b"),
  "markdown-emph": pick("#b0851f", "#e5c07b"),
  "markdown-strong": pick("#d68c27", "#f5a742"),
  "markdown-horizontal-rule": pick("#8a8a8a", "#808080"),
  "markdown-list-item": pick("#3b7dd8", "#fab283"),
  "markdown-list-enumeration": pick("#318795", "#56b6c2"),
  "markdown-image": pick("#3b7dd8", "#fab283"),
  "markdown-image-text": pick("#318795", "#56b6c2"),
  "markdown-code-block": pick("#1a1a1a", "#eeeeee"),
})

/**
 * The return type keeps the token names the same for both kinds of theme, so a missing or extra
 * name is a type error.
 */
const mixed = (ink: ThemeInk): ReturnType<typeof fixed> => {
  const { colors, content } = ink
  // This is the derived text, from before the overrides. That is why resolveThemeVariant sets
  // markdown-text and markdown-code-block once more from the final text-base.
  const text = neutralTextTokens(ink)["text-base"]
  // content gets a palette colour together with the scale of the same name, and the two have to
  // match here and in the lines below.
  const primary = content(colors.primary, ink.primary)
  const accent = content(colors.accent, ink.accent)
  const interactive = content(colors.interactive, ink.interactive)
  const success = content(colors.success, ink.success)
  const warning = content(colors.warning, ink.warning)
  const info = content(colors.info, ink.info)
  // Seven colours cover the names other than the horizontal rule, which takes the derived
  // border-base. Tokens of one colour, such as markdown-link and markdown-image, change together.
  return {
    "syntax-string": success,
    "syntax-keyword": accent,
    "syntax-primitive": primary,
    "syntax-property": info,
    "syntax-type": warning,
    "syntax-constant": accent,
    "syntax-info": info,
    "markdown-heading": primary,
    "markdown-text": text,
    "markdown-link": interactive,
    "markdown-link-text": info,
    "markdown-code": success,
    "markdown-block-quote": warning,
    "markdown-emph": warning,
    "markdown-strong": accent,
    "markdown-horizontal-rule": neutralBorderTokens(ink)["border-base"],
    "markdown-list-item": interactive,
    "markdown-list-enumeration": info,
    "markdown-image": interactive,
    "markdown-image-text": info,
    "markdown-code-block": text,
  }
}
