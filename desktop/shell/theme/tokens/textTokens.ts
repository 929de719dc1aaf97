/*
 * Supplies the colours of texts, both neutral ones and those on inverted or coloured fills. With a
 * palette the neutral weights are shifted from the body colour, and with seeds they are steps of
 * the neutral scale. In dark mode the strong text is nine tenths white over the body, so a channel
 * of 192 becomes 249. Icons, code and markdown reuse the neutral weights, so a change to them
 * shows there too.
 */
import { blend, shift } from "../color.ts"
import type { ThemeInk } from "../ThemeInk.ts"

/** The four weights of text. */
export const neutralTextTokens = ({ colors, neutral, body, pick }: ThemeInk) =>
  colors.compact
    ? {
        "text-base": body,
        "text-weak": shift(body, { l: pick(0.11, -0.11), c: 0.9 }),
        "text-weaker": shift(body, pick({ l: 0.21, c: 0.72 }, { l: -0.2, c: 0.78 })),
        "text-strong": pick(shift(body, { l: -0.07, c: 1.04 }), blend("#ffffff", body, 0.9)),
      }
    : {
        "text-base": neutral(11),
        "text-weak": neutral(9),
        "text-weaker": neutral(8),
        "text-strong": neutral(12),
      }

/**
 * In dark mode the inverted texts use steps 11, 9, 8 and 12, the same as the neutral texts of a
 * theme with seeds. The calls of on need the step of the fill below the text, such as primary(9)
 * for surface-brand-base.
 */
export const otherTextTokens = ({
  neutral,
  primary,
  interactive,
  success,
  warning,
  critical,
  info,
  diffAdd,
  diffDelete,
  on,
  pick,
}: ThemeInk) => ({
  "text-invert-base": neutral(pick(2, 11)),
  "text-invert-weak": neutral(pick(3, 9)),
  "text-invert-weaker": neutral(pick(4, 8)),
  "text-invert-strong": neutral(pick(1, 12)),
  "text-interactive-base": interactive(pick(10, 11)),
  "text-on-brand-base": on(primary(9)),
  "text-on-interactive-base": on(interactive(pick(5, 7))),
  "text-on-interactive-weak": on(interactive(pick(5, 7))),
  "text-on-success-base": on(success(pick(5, 7))),
  "text-on-critical-base": on(critical(pick(5, 7))),
  "text-on-critical-weak": on(critical(pick(5, 7))),
  "text-on-critical-strong": on(critical(11)),
  "text-on-warning-base": on(warning(pick(5, 7))),
  "text-on-info-base": on(info(pick(5, 7))),
  "text-diff-add-base": diffAdd(11),
  "text-diff-delete-base": diffDelete(10),
  "text-diff-delete-strong": diffDelete(12),
  "text-diff-add-strong": diffAdd(pick(12, 8)),
  "text-on-info-weak": on(info(pick(5, 7))),
  "text-on-info-strong": on(info(11)),
  "text-on-warning-weak": on(warning(pick(5, 7))),
  "text-on-warning-strong": on(warning(11)),
  "text-on-success-weak": on(success(pick(5, 7))),
  "text-on-success-strong": on(success(11)),
  "text-on-brand-weak": on(primary(9)),
  "text-on-brand-weaker": on(primary(9)),
  "text-on-brand-strong": on(primary(10)),
})
