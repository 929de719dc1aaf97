/*
 * Derives the border colours from the ink, the neutral ones through a table and the coloured ones
 * from steps of the scales. A neutral border has two recipes, and whether the theme has a palette
 * or seeds decides which one is used. The syntax tokens also call neutralBorderTokens, for the
 * rule in markdown.
 */
import { withAlpha } from "../color.ts"
import type { ThemeInk } from "../ThemeInk.ts"

/**
 * The order matters, as pairs are spread into the arguments of pick and borderTone.
 */
type Pair = readonly [light: number, dark: number]

interface NeutralBorder {
  /** Steps of the neutral alpha scale, for a theme with seeds. */
  readonly steps: Pair
  /** How opaque the ink is, for a theme with a palette. */
  readonly ink: Pair
}

/**
 * The const assertion keeps the names literal and the pairs as tuples, while satisfies checks that
 * each entry has both recipes.
 */
const neutralBorders = {
  "border-base": { steps: [7, 7], ink: [0.22, 0.16] },
  "border-hover": { steps: [8, 8], ink: [0.28, 0.2] },
  "border-active": { steps: [9, 9], ink: [0.34, 0.24] },
  "border-disabled": { steps: [8, 8], ink: [0.18, 0.12] },
  "border-focus": { steps: [9, 9], ink: [0.34, 0.24] },
  "border-weak-base": { steps: [5, 6], ink: [0.1, 0.08] },
  "border-strong-base": { steps: [7, 8], ink: [0.34, 0.24] },
  "border-strong-hover": { steps: [8, 8], ink: [0.4, 0.28] },
  "border-strong-active": { steps: [7, 8], ink: [0.46, 0.32] },
  "border-strong-disabled": { steps: [6, 6], ink: [0.14, 0.1] },
  "border-strong-focus": { steps: [7, 8], ink: [0.46, 0.32] },
  "border-weak-hover": { steps: [6, 7], ink: [0.16, 0.12] },
  "border-weak-active": { steps: [7, 8], ink: [0.22, 0.16] },
  "border-weak-disabled": { steps: [6, 6], ink: [0.08, 0.06] },
  "border-weak-focus": { steps: [7, 8], ink: [0.22, 0.16] },
  "border-weaker-base": { steps: [3, 3], ink: [0.06, 0.04] },
} as const satisfies Record<string, NeutralBorder>

export const neutralBorderTokens = ({ colors, neutralAlpha, borderTone, pick }: ThemeInk) => {
  // In dark mode, border-weak-base is neutralAlpha(6) with seeds. With a palette it is
  // borderTone(0.1, 0.08), which gets both values and not just the one for the mode.
  const borders = Object.entries<NeutralBorder>(neutralBorders).map(([token, { steps, ink }]) => [
    token,
    colors.compact ? borderTone(...ink) : neutralAlpha(pick(...steps)),
  ])
  // Object.fromEntries forgets the names. The cast brings them back, and it holds because the
  // entries are mapped one to one from the table; without it ThemeToken would lose its literal
  // names.
  return Object.fromEntries(borders) as Record<keyof typeof neutralBorders, string>
}

/**
 * These don't depend on whether the theme has a palette or seeds. The three selected borders made
 * with withAlpha need a hexadecimal step, since it reads its colour that way and writes rgba().
 */
export const coloredBorderTokens = ({ neutral, interactive, success, warning, critical, info, pick }: ThemeInk) => ({
  "border-selected": withAlpha(interactive(9), pick(0.99, 0.9)),
  "border-strong-selected": withAlpha(interactive(6), 0.6),
  "border-weak-selected": withAlpha(interactive(5), pick(0.5, 0.6)),
  "border-interactive-base": interactive(7),
  "border-interactive-hover": interactive(8),
  "border-interactive-active": interactive(9),
  "border-interactive-selected": interactive(9),
  "border-interactive-disabled": neutral(8),
  "border-interactive-focus": interactive(9),
  "border-success-base": success(7),
  "border-success-hover": success(8),
  "border-success-selected": success(9),
  "border-warning-base": warning(7),
  "border-warning-hover": warning(8),
  "border-warning-selected": warning(9),
  "border-critical-base": critical(7),
  "border-critical-hover": critical(8),
  "border-critical-selected": critical(9),
  "border-info-base": info(7),
  "border-info-hover": info(8),
  "border-info-selected": info(9),
  "border-color": "#ffffff",
})
