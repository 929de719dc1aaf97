import type { VanteloTranslator } from "./localisation/VanteloTranslator.ts"
import { createSidebarState } from "./sidebarState.ts"
import { StatusLine } from "./StatusLine.tsx"
import { createVanteloTheme, themeChoiceAfter } from "./theme.ts"
import { VanteloSidebar } from "./VanteloSidebar.tsx"
import { WelcomePage } from "./WelcomePage.tsx"

interface DesktopShellProps {
  readonly t: VanteloTranslator
  readonly chinese: boolean
  readonly onLanguage: () => void
}

/** The frame around every screen of the window. */
export function VanteloDesktopShell(props: DesktopShellProps) {
  const { choice, systemPrefersDark, selectTheme } = createVanteloTheme()
  const { collapsed, toggleSidebar } = createSidebarState()
  return (
    <div class="shell" data-sidebar={collapsed() ? "collapsed" : "expanded"}>
      <VanteloSidebar collapsed={collapsed()} t={props.t} onToggle={toggleSidebar} />
      <div class="shell__main">
        <header class="title-bar">{collapsed() && "Vantelo"}</header>
        <main class="sheet">
          <WelcomePage t={props.t} />
        </main>
        <StatusLine
          t={props.t}
          chinese={props.chinese}
          theme={choice()}
          onLanguage={props.onLanguage}
          onTheme={() => selectTheme(themeChoiceAfter(choice(), systemPrefersDark()))}
        />
      </div>
    </div>
  )
}
