/*
 * Gives avatars a background and a text colour in each of six hues, the first of a pair for light
 * mode and the second for dark. The theme's own palette or seeds have no influence on them.
 */
import type { ThemeInk } from "../ThemeInk.ts"

export const avatarTokens = ({ pick }: ThemeInk) => ({
  "avatar-background-pink": pick("#feeef8", "#501b3f"),
  "avatar-background-mint": pick("#e1fbf4", "#033a34"),
  "avatar-background-orange": pick("#fff1e7", "#5f2a06"),
  "avatar-background-purple": pick("#f9f1fe", "#432155"),
  "avatar-background-cyan": pick("#e7f9fb", "#0f3058"),
  "avatar-background-lime": pick("#eefadc", "#2b3711"),
  "avatar-text-pink": pick("#cd1d8d", "#e34ba9"),
  "avatar-text-mint": pick("#147d6f", "#95f3d9"),
  "avatar-text-orange": pick("#ed5f00", "#ff802b"),
  "avatar-text-purple": pick("#8445bc", "#9d5bd2"),
  "avatar-text-cyan": pick("#0894b3", "#369eff"),
  "avatar-text-lime": pick("#5d770d", "#c4f042"),
})
