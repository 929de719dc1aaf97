import { IconButton } from "../session-ui/kit/IconButton.tsx"
import type { VanteloTranslator } from "./localisation/VanteloTranslator.ts"
import type { VanteloThemeChoice } from "./theme.ts"

interface StatusLineProps {
  readonly t: VanteloTranslator
  readonly chinese: boolean
  readonly theme: VanteloThemeChoice
  readonly onLanguage: () => void
  readonly onTheme: () => void
}

/** The foot of the window: what holds for the whole application, and the switches for language and appearance. */
export function StatusLine(props: StatusLineProps) {
  const themeLabel = () => props.t(`shell.theme.${props.theme}`)
  return (
    <footer class="status-line">
      <span>{props.t("shell.status.desktop")}</span>
      <button
        type="button"
        class="status-line__language"
        lang={props.chinese ? "en" : "zh-CN"}
        onClick={() => props.onLanguage()}
      >
        {props.chinese ? "English" : "简体中文"}
      </button>
      <IconButton
        icon={`theme-${props.theme}`}
        variant="ghost"
        aria-label={themeLabel()}
        title={themeLabel()}
        onClick={() => props.onTheme()}
      />
    </footer>
  )
}
