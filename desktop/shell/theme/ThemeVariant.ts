interface StatusColors {
  readonly neutral: string
  readonly primary: string
  readonly success: string
  readonly warning: string
  readonly error: string
  readonly info: string
  readonly diffAdd?: string | undefined
  readonly diffDelete?: string | undefined
}

export interface ThemePalette extends StatusColors {
  /** The colour of texts and borders. */
  readonly ink?: string | undefined
  readonly accent?: string | undefined
  readonly interactive?: string | undefined
}

export interface ThemeSeeds extends StatusColors {
  readonly interactive: string
}

/** The few colours from which all others of a theme follow, for one of its modes. It has a palette or seeds. */
export interface ThemeVariant {
  readonly palette?: ThemePalette | undefined
  readonly seeds?: ThemeSeeds | undefined
  /** Colours of tokens that are given instead of derived: hexadecimal, or any other text that a style may have. */
  readonly overrides?: Readonly<Record<string, string>> | undefined
}

export interface ThemeColors extends StatusColors {
  /** Whether they come from a palette, which has its own rules for texts, borders and syntax. */
  readonly compact: boolean
  readonly ink?: string | undefined
  readonly accent: string
  readonly interactive: string
}

export const getColors = ({ palette, seeds }: ThemeVariant): ThemeColors => {
  if (palette && seeds) throw new Error("Theme variant cannot define both `palette` and `seeds`")
  if (palette) {
    const { accent = palette.info, interactive = palette.primary } = palette
    return { ...palette, compact: true, accent, interactive }
  }
  if (seeds) return { ...seeds, compact: false, ink: undefined, accent: seeds.info }
  throw new Error("Theme variant requires `palette` or `seeds`")
}
