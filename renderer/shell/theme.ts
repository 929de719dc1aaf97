import { createEffect, createMemo, createSignal } from "solid-js"
import { createMediaCondition } from "./mediaCondition.ts"
import { readStoredText, writeStoredText } from "./storedText.ts"

export type VanteloTheme = "light" | "dark"
export type VanteloThemeChoice = VanteloTheme | "system"

const storageKey = "vantelo.appearance"

export const parseVanteloTheme = (stored: string | null): VanteloThemeChoice =>
  stored === "light" || stored === "dark" ? stored : "system"

export const resolveVanteloTheme = (choice: VanteloThemeChoice, systemPrefersDark: boolean): VanteloTheme => {
  if (choice !== "system") return choice
  return systemPrefersDark ? "dark" : "light"
}

/** The choice that a switch goes to next. From "system" it is the one that looks different, so a click always shows. */
export const themeChoiceAfter = (choice: VanteloThemeChoice, systemPrefersDark: boolean): VanteloThemeChoice => {
  const order: readonly VanteloThemeChoice[] = systemPrefersDark
    ? ["system", "light", "dark"]
    : ["system", "dark", "light"]
  return order[(order.indexOf(choice) + 1) % order.length]!
}

/** The user's choice of theme, remembered and applied to the page. */
export const createVanteloTheme = () => {
  const [choice, setChoice] = createSignal(parseVanteloTheme(readStoredText(storageKey)))
  const systemPrefersDark = createMediaCondition("(prefers-color-scheme: dark)")
  const applied = createMemo(() => resolveVanteloTheme(choice(), systemPrefersDark()))

  createEffect(applied, (theme) => {
    document.documentElement.dataset.theme = theme
  })

  const selectTheme = (next: VanteloThemeChoice) => {
    setChoice(next)
    writeStoredText(storageKey, next)
  }
  return { choice, systemPrefersDark, selectTheme }
}
