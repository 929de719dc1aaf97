import { For } from "solid-js"
import type {
  SidecarConnection,
  Unsubscribe,
  VanteloDiagnostics,
  VanteloModelSettingsArea,
  VanteloWorkspaces,
} from "../../bridge/VanteloBridge.ts"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Icon, type IconName } from "../../session-ui/kit/Icon.tsx"
import { PageHead } from "../../session-ui/kit/PageHead.tsx"
import type { VanteloThemeChoice } from "./VanteloTheme.ts"
import { AboutSettings } from "./AboutSettings.tsx"
import { AppearanceSettings } from "./AppearanceSettings.tsx"
import { ModelSettings } from "./ModelSettings.tsx"
import { RuntimeSettings } from "./RuntimeSettings.tsx"
import { sectionId, showSettingsSection, type SettingsSectionName } from "./settingsSections.ts"

const entries: readonly (readonly [SettingsSectionName, IconName])[] = [
  ["general", "selector"],
  ["model", "models"],
  ["runtime", "server"],
  ["about", "help"],
]

export interface SettingsProps {
  readonly t: VanteloTranslator
  readonly theme: VanteloThemeChoice
  readonly onSelect: (theme: VanteloThemeChoice) => void
  readonly appVersion: string | undefined
  readonly modelSettings: VanteloModelSettingsArea
  readonly onRuntimeRestarted: (listener: Parameters<SidecarConnection["subscribe"]>[0]) => Unsubscribe
  readonly workspaces: VanteloWorkspaces
  readonly exportDebugLogs: () => Promise<string>
  readonly diagnostics: VanteloDiagnostics
  readonly openExternal: (url: string) => void
  /** Leads back to the open project, from which most people come. */
  readonly onReturn: (() => void) | undefined
}

/** One page with a section for each area, and a way to each of them. */
export function Settings(props: SettingsProps) {
  return (
    <div class="page settings">
      <PageHead title={props.t("shell.settings.title")} description={props.t("shell.settings.description")} />
      <nav class="settings__navigation" aria-label={props.t("shell.settings.navigation.label")}>
        <For each={entries}>
          {([name, icon]) => (
            <a
              class="settings__link"
              href={`#${sectionId(name)}`}
              onClick={(event) => {
                event.preventDefault()
                showSettingsSection(name)
              }}
            >
              <Icon name={icon} />
              {props.t(`shell.settings.navigation.${name}`)}
            </a>
          )}
        </For>
      </nav>
      <div class="settings__sections">
        <AppearanceSettings theme={props.theme} t={props.t} onSelect={props.onSelect} />
        <ModelSettings
          settings={props.modelSettings}
          onRuntimeRestarted={props.onRuntimeRestarted}
          onReturn={props.onReturn}
          t={props.t}
        />
        <RuntimeSettings
          workspaces={props.workspaces}
          exportDebugLogs={props.exportDebugLogs}
          diagnostics={props.diagnostics}
          onReturn={props.onReturn}
          t={props.t}
        />
        <AboutSettings
          version={props.appVersion ?? props.t("shell.settings.about.versionUnavailable")}
          openExternal={props.openExternal}
          t={props.t}
        />
      </div>
    </div>
  )
}
