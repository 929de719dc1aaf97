/*
 * Supplies the fills of the interface: page backgrounds, panels, status areas, diffs, inputs and
 * buttons. Each group maps names to steps of the ink's scales, and pick gives light and dark mode
 * different steps where one wouldn't suit both. Texts and icons that lie on the status fills
 * repeat these steps in their own tables, so the two sides have to change together.
 */
import { shift, withAlpha } from "../color.ts"
import type { ThemeInk } from "../ThemeInk.ts"

/**
 * The base background is the first neutral step in both modes, and the tests compare it with the
 * background constant of the built-in theme.
 */
export const backgroundTokens = ({ neutral, pick }: ThemeInk) => ({
  "background-base": neutral(1),
  "background-weak": neutral(3),
  "background-strong": neutral(1),
  "background-stronger": pick("#fcfcfc", neutral(2)),
})

export const neutralSurfaceTokens = ({ neutral, neutralAlpha, interactive, pick }: ThemeInk) => {
  // One value serves the strong inset and its hover, so the two can't drift apart. It is step 4 at
  // an opacity of 0.09 in light mode and step 1 at 0.5 in dark mode.
  const insetStrong = pick(withAlpha(neutral(4), 0.09), withAlpha(neutral(1), 0.5))
  // Floating surfaces turn round in light mode, where they take the text end of the scale, steps
  // 12 and 11. The text-invert tokens are their counterpart, with steps 1 to 4 there.
  return {
    "surface-base": neutralAlpha(2),
    base: neutralAlpha(2),
    "surface-base-hover": neutralAlpha(3),
    "surface-base-active": neutralAlpha(3),
    "surface-base-interactive-active": withAlpha(interactive(3), 0.3),
    base2: neutralAlpha(2),
    base3: neutralAlpha(2),
    "surface-inset-base": neutralAlpha(2),
    "surface-inset-base-hover": neutralAlpha(3),
    "surface-inset-strong": insetStrong,
    "surface-inset-strong-hover": insetStrong,
    "surface-raised-base": neutralAlpha(1),
    "surface-float-base": pick(neutral(12), neutral(2)),
    "surface-float-base-hover": pick(neutral(11), neutral(3)),
    "surface-raised-base-hover": neutralAlpha(2),
    "surface-raised-base-active": neutralAlpha(3),
    "surface-raised-strong": pick(neutral(1), neutralAlpha(4)),
    "surface-raised-strong-hover": pick("#ffffff", neutralAlpha(6)),
    "surface-raised-stronger": pick("#ffffff", neutralAlpha(6)),
    "surface-raised-stronger-hover": pick("#ffffff", neutralAlpha(7)),
    "surface-weak": neutralAlpha(3),
    "surface-weaker": neutralAlpha(4),
    "surface-strong": pick("#ffffff", neutralAlpha(7)),
    "surface-raised-stronger-non-alpha": pick("#ffffff", neutral(3)),
  }
}

/**
 * A base fill uses step 5 in light and 7 in dark mode, and a strong one step 11 in both. The
 * tokens for texts and icons on fills hand the same steps to on.
 */
export const statusSurfaceTokens = ({ primary, interactive, success, warning, critical, info, pick }: ThemeInk) => ({
  "surface-brand-base": primary(9),
  "surface-brand-hover": primary(10),
  "surface-interactive-base": interactive(pick(5, 7)),
  "surface-interactive-hover": interactive(pick(6, 8)),
  "surface-interactive-weak": interactive(pick(4, 6)),
  "surface-interactive-weak-hover": interactive(pick(5, 7)),
  "surface-success-base": success(pick(5, 7)),
  "surface-success-weak": success(pick(4, 6)),
  "surface-success-strong": success(11),
  "surface-warning-base": warning(pick(5, 7)),
  "surface-warning-weak": warning(pick(4, 6)),
  "surface-warning-strong": warning(11),
  "surface-critical-base": critical(pick(5, 7)),
  "surface-critical-weak": critical(pick(4, 6)),
  "surface-critical-strong": critical(11),
  "surface-info-base": info(pick(5, 7)),
  "surface-info-weak": info(pick(4, 6)),
  "surface-info-strong": info(11),
})

export const diffSurfaceTokens = ({
  colors,
  neutral,
  neutralAlpha,
  diffAdd,
  diffDelete,
  alphaTone,
  pick,
}: ThemeInk) => {
  // A muted form of the interactive colour for hidden lines. shift multiplies chroma and adds
  // lightness: 0.2 and 0.6 become 0.09 and 0.68 in light mode, 0.11 and 0.6 in dark mode, before
  // the colour is fitted to the screen. The hue stays as it is.
  const hidden = shift(colors.interactive, pick({ c: 0.45, l: 0.08 }, { c: 0.55, l: 0 }))
  // The unchanged base is fully transparent in light mode, so its hexadecimal form has eight
  // digits, a form that code checking these tokens has to accept.
  return {
    "surface-diff-unchanged-base": pick("#ffffff00", neutral(1)),
    "surface-diff-skip-base": pick(neutral(2), neutralAlpha(1)),
    "surface-diff-hidden-base": alphaTone(hidden, pick(0.12, 0.14)),
    "surface-diff-hidden-weak": alphaTone(hidden, 0.08),
    "surface-diff-hidden-weaker": alphaTone(hidden, pick(0.16, 0.18)),
    "surface-diff-hidden-strong": alphaTone(hidden, pick(0.24, 0.26)),
    "surface-diff-hidden-stronger": alphaTone(hidden, pick(0.36, 0.42)),
    "surface-diff-add-base": diffAdd(3),
    "surface-diff-add-weak": diffAdd(pick(2, 4)),
    "surface-diff-add-weaker": diffAdd(pick(1, 3)),
    "surface-diff-add-strong": diffAdd(5),
    "surface-diff-add-stronger": diffAdd(pick(9, 11)),
    "surface-diff-delete-base": diffDelete(3),
    "surface-diff-delete-weak": diffDelete(pick(2, 4)),
    "surface-diff-delete-weaker": diffDelete(pick(1, 3)),
    "surface-diff-delete-strong": diffDelete(pick(6, 5)),
    "surface-diff-delete-stronger": diffDelete(pick(9, 11)),
  }
}

/**
 * Active and focused inputs share a step, so they look alike in either mode.
 */
export const inputTokens = ({ neutral, interactive, pick }: ThemeInk) => ({
  "input-base": neutral(pick(1, 2)),
  "input-hover": neutral(pick(2, 3)),
  "input-active": interactive(pick(1, 7)),
  "input-selected": interactive(pick(4, 8)),
  "input-focus": interactive(pick(1, 7)),
  "input-disabled": neutral(4),
})

/**
 * The secondary button begins at the background's own step in light mode and at step 3 in dark
 * mode, and hovering moves it one step on.
 */
export const buttonTokens = ({ neutral, neutralAlpha, pick }: ThemeInk) => ({
  "button-primary-base": neutral(12),
  "button-secondary-base": neutral(pick(1, 3)),
  "button-secondary-hover": neutral(pick(2, 4)),
  "button-ghost-hover": neutralAlpha(2),
  "button-ghost-hover2": neutralAlpha(3),
})
