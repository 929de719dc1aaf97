/*
 * Chooses icon colours for four uses: neutral icons, those with a status, those lying on a
 * coloured fill, and those of diffs. Most are plain steps of a scale, with pick choosing between
 * light and dark mode. Two cases need more: neutral icons may borrow the colours of texts, and the
 * icon for modified files depends on how far apart two hues are.
 */
import { hexToOklch, hueDifference } from "../color.ts"
import type { ThemeInk } from "../ThemeInk.ts"
import { neutralTextTokens } from "./textTokens.ts"

/** Where a light theme with a palette takes the colours of its texts, all others take those of the greys. */
export const neutralIconTokens = (ink: ThemeInk) => {
  const { colors, neutral, pick } = ink
  // Undefined in dark mode and for seeds, which makes the fallbacks below take steps of the
  // neutral scale. These texts are the derived ones, so an override of text-weak doesn't reach
  // icon-base.
  const text = colors.compact && pick(true, false) ? neutralTextTokens(ink) : undefined
  const strong = text?.["text-strong"] ?? neutral(12)
  return {
    "icon-base": text?.["text-weak"] ?? neutral(pick(9, 10)),
    "icon-hover": text?.["text-base"] ?? neutral(11),
    "icon-active": strong,
    "icon-selected": strong,
    "icon-disabled": neutral(pick(8, 7)),
    "icon-focus": strong,
    "icon-invert-base": pick("#ffffff", neutral(1)),
    "icon-weak-base": neutral(pick(7, 6)),
    "icon-weak-hover": neutral(pick(8, 12)),
    "icon-weak-active": neutral(9),
    "icon-weak-selected": neutral(pick(10, 9)),
    "icon-weak-disabled": neutral(pick(6, 4)),
    "icon-weak-focus": neutral(9),
    "icon-strong-base": neutral(12),
    "icon-strong-hover": pick("#151313", "#f6f3f3"),
    "icon-strong-active": pick("#020202", "#fcfcfc"),
    "icon-strong-selected": pick("#020202", "#fdfcfc"),
    "icon-strong-disabled": neutral(8),
    "icon-strong-focus": pick("#020202", "#fdfcfc"),
  }
}

/**
 * Warning icons take the amber scale here, whereas iconOnFillTokens and the surfaces use the
 * warning scale.
 */
export const statusIconTokens = ({ neutral, interactive, success, critical, info, amber, blue, pick }: ThemeInk) => ({
  "icon-brand-base": pick(neutral(12), "#ffffff"),
  "icon-interactive-base": interactive(9),
  "icon-success-base": success(pick(7, 9)),
  "icon-success-hover": success(10),
  "icon-success-active": success(11),
  "icon-warning-base": amber(pick(7, 9)),
  "icon-warning-hover": amber(10),
  "icon-warning-active": amber(11),
  "icon-critical-base": critical(pick(10, 9)),
  "icon-critical-hover": critical(10),
  "icon-critical-active": critical(11),
  "icon-info-base": info(pick(7, 9)),
  "icon-info-hover": info(pick(8, 10)),
  "icon-info-active": info(11),
  "icon-agent-plan-base": info(9),
  "icon-agent-docs-base": amber(9),
  "icon-agent-ask-base": blue(9),
  "icon-agent-build-base": interactive(pick(9, 11)),
})

/**
 * Each call of on gets the fill that the icon lies on. The steps repeat those of the surfaces,
 * such as 5 in light and 7 in dark mode for surface-success-base and 11 for
 * surface-success-strong, so a surface that moves to another step needs the same change here.
 */
export const iconOnFillTokens = ({ primary, interactive, success, warning, critical, info, on, pick }: ThemeInk) => ({
  "icon-on-brand-base": on(primary(9)),
  "icon-on-brand-hover": on(primary(10)),
  "icon-on-brand-selected": on(primary(10)),
  "icon-on-interactive-base": on(interactive(pick(5, 7))),
  "icon-on-success-base": on(success(pick(5, 7))),
  "icon-on-success-hover": on(success(11)),
  "icon-on-success-selected": on(success(11)),
  "icon-on-warning-base": on(warning(pick(5, 7))),
  "icon-on-warning-hover": on(warning(11)),
  "icon-on-warning-selected": on(warning(11)),
  "icon-on-critical-base": on(critical(pick(5, 7))),
  "icon-on-critical-hover": on(critical(11)),
  "icon-on-critical-selected": on(critical(11)),
  "icon-on-info-base": on(info(pick(5, 7))),
  "icon-on-info-hover": on(info(11)),
  "icon-on-info-selected": on(info(11)),
})

export const diffIconTokens = (ink: ThemeInk) => {
  const { diffAdd, diffDelete, pick } = ink
  return {
    "icon-diff-add-base": diffAdd(11),
    "icon-diff-add-hover": diffAdd(pick(12, 10)),
    "icon-diff-add-active": diffAdd(pick(12, 11)),
    "icon-diff-delete-base": diffDelete(10),
    "icon-diff-delete-hover": diffDelete(11),
    "icon-diff-modified-base": modifiedColor(ink),
  }
}

/** The colour of warnings, unless one could take it for that of deletions. */
const modifiedColor = ({ colors, warning, content, pick }: ThemeInk) => {
  // The sign only tells the direction, so the size is what counts. From hue 350 to hue 10 the
  // difference is 20, not 340, which is too close and leads to the fixed colour; from 20 to 80 it
  // is 60, and a theme with a palette keeps its warning colour. Exactly 48 still counts as apart.
  const apart = hueDifference(hexToOklch(colors.diffDelete ?? colors.error).h, hexToOklch(colors.warning).h)
  return colors.compact && Math.abs(apart) >= 48 ? content(colors.warning, warning) : pick("#FF8C00", "#ffba92")
}
