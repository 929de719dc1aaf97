/*
 * Turns one mode of a theme into a flat record from token name to colour. mixInk makes the scales
 * and helpers of the variant, each group of tokens reads its colours from that ink, and the
 * overrides are laid over the result. Which value wins depends on the order of the merges.
 */
import { getHex, shift } from "./color.ts"
import { mixInk, type ThemeInk } from "./ThemeInk.ts"
import type { ThemeVariant } from "./ThemeVariant.ts"
import { avatarTokens } from "./tokens/avatarTokens.ts"
import { coloredBorderTokens, neutralBorderTokens } from "./tokens/borderTokens.ts"
import { diffIconTokens, iconOnFillTokens, neutralIconTokens, statusIconTokens } from "./tokens/iconTokens.ts"
import {
  backgroundTokens,
  buttonTokens,
  diffSurfaceTokens,
  inputTokens,
  neutralSurfaceTokens,
  statusSurfaceTokens,
} from "./tokens/surfaceTokens.ts"
import { chosenSyntaxTokens, commonSyntaxTokens } from "./tokens/syntaxTokens.ts"
import { neutralTextTokens, otherTextTokens } from "./tokens/textTokens.ts"

/**
 * The token names are read off this return type, so a group has to return literal keys: one typed
 * with plain string keys would loosen ThemeToken.
 */
const derivedTokens = (ink: ThemeInk) => ({
  ...backgroundTokens(ink),
  ...neutralSurfaceTokens(ink),
  ...statusSurfaceTokens(ink),
  ...diffSurfaceTokens(ink),
  ...inputTokens(ink),
  ...neutralTextTokens(ink),
  ...otherTextTokens(ink),
  ...buttonTokens(ink),
  ...neutralBorderTokens(ink),
  ...coloredBorderTokens(ink),
  ...neutralIconTokens(ink),
  ...statusIconTokens(ink),
  ...iconOnFillTokens(ink),
  ...diffIconTokens(ink),
  ...commonSyntaxTokens(ink),
  ...chosenSyntaxTokens(ink),
  ...avatarTokens(ink),
})

export type ThemeToken = keyof ReturnType<typeof derivedTokens> | "text-stronger"
export type ThemeTokens = Readonly<Record<ThemeToken, string>>

/** The colours of a theme by their names, for one mode. Names that only the overrides know are among them. */
export const resolveThemeVariant = (variant: ThemeVariant, isDark: boolean): ThemeTokens => {
  // The overrides go in too: the border tokens see nothing but the ink, yet a given
  // background-base can change them.
  const ink = mixInk(variant, isDark)
  const overrides = variant.overrides ?? {}
  // Merged here already so that the lines below read a given text-strong or text-base, not the
  // derived one.
  const tokens = { ...derivedTokens(ink), ...overrides }
  const followers = ink.colors.compact ? textFollowers(tokens, overrides, ink) : {}
  // The overrides come again at the end, so a markdown-text that is given itself beats the one
  // that follows text-base.
  return { ...tokens, "text-stronger": tokens["text-strong"], ...followers, ...overrides }
}

/** In a theme with a palette, texts that are given take those along that were derived from them. */
const textFollowers = (
  tokens: Readonly<Record<"text-base", string>>,
  { "text-weak": weak }: Readonly<Record<string, string>>,
  { pick }: ThemeInk,
) => ({
  ...(weak !== undefined && {
    "text-weaker": getHex(weak) ? shift(weak, { l: pick(0.12, -0.12), c: 0.75 }) : weak,
  }),
  "markdown-text": tokens["text-base"],
  "markdown-code-block": tokens["text-base"],
})
