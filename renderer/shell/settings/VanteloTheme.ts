/** How the window looks. */
export type VanteloTheme = "light" | "dark"
export type VanteloThemeChoice = VanteloTheme | "system"

export const parseVanteloTheme = (stored: string | null): VanteloThemeChoice =>
  stored === "light" || stored === "dark" ? stored : "system"

export const resolveVanteloTheme = (choice: VanteloThemeChoice, systemPrefersDark: boolean): VanteloTheme => {
  if (choice !== "system") return choice
  return systemPrefersDark ? "dark" : "light"
}
