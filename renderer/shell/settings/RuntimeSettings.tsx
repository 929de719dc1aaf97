import { Show } from "solid-js"
import type { VanteloDiagnostics, VanteloWorkspaces } from "../../bridge/VanteloBridge.ts"
import { fillText } from "../../localisation/fillText.ts"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { Notice } from "../../session-ui/kit/Notice.tsx"
import { createRuntimeSettings } from "./createRuntimeSettings.ts"
import { DiagnosticsEventsSettings } from "./DiagnosticsEventsSettings.tsx"
import { LoadFailure } from "./LoadFailure.tsx"
import { ReturnButton } from "./ReturnButton.tsx"
import { RuntimeDetails, toneOfState } from "./RuntimeDetails.tsx"
import { SettingsSection } from "./SettingsSection.tsx"

interface RuntimeSettingsProps {
  readonly workspaces: VanteloWorkspaces
  readonly exportDebugLogs: () => Promise<string>
  readonly diagnostics?: VanteloDiagnostics
  readonly onReturn?: (() => void) | undefined
  readonly t: VanteloTranslator
}

/** Whether slides can be checked and exported here, and what helps when they can't. */
export function RuntimeSettings(props: RuntimeSettingsProps) {
  const runtime = createRuntimeSettings(props)
  const shown = () => (runtime.loading() || runtime.loadFailed() ? undefined : runtime.status())
  const mark = (state: "ready" | "unavailable" | "unsupported") => ({
    tone: toneOfState[state],
    text: props.t(`shell.settings.runtime.state.${state}`),
  })
  return (
    <SettingsSection
      name="runtime"
      title={props.t("shell.settings.runtime.title")}
      description={props.t("shell.settings.runtime.description")}
      mark={shown() && mark(shown()!.state)}
    >
      <Show when={runtime.loading()}>
        <p class="waiting" role="status">
          {props.t("shell.settings.runtime.loading")}
        </p>
      </Show>
      <Show when={!runtime.loading() && runtime.loadFailed()}>
        <LoadFailure text={props.t("shell.settings.runtime.loadError")} t={props.t} onRetry={runtime.reload} />
      </Show>
      <Show when={shown()}>{(status) => <RuntimeDetails status={status()} t={props.t} />}</Show>
      <Show when={runtime.failed()}>
        <Notice line tone="danger">
          <span>{props.t("shell.settings.runtime.actionError")}</span>
        </Notice>
      </Show>
      <Show when={runtime.exported()}>
        {(file) => (
          <Notice line tone="success">
            <span class="selectable">{fillText(props.t("shell.settings.runtime.exported"), { file: file() })}</span>
          </Notice>
        )}
      </Show>
      <Show when={props.diagnostics}>
        {(diagnostics) => <DiagnosticsEventsSettings diagnostics={diagnostics()} t={props.t} />}
      </Show>
      <footer class="actions">
        <Button
          primary={(runtime.status()?.state ?? "ready") !== "ready"}
          busy={runtime.running() === "testing"}
          disabled={runtime.running() !== undefined}
          onClick={() => void runtime.test()}
        >
          {props.t(
            runtime.running() === "testing" ? "shell.settings.runtime.testing" : "shell.settings.runtime.selfTest",
          )}
        </Button>
        <Button
          busy={runtime.running() === "exporting"}
          disabled={runtime.running() !== undefined}
          onClick={() => void runtime.exportLogs()}
        >
          <Icon name="download" />
          {props.t(
            runtime.running() === "exporting"
              ? "shell.settings.runtime.exporting"
              : "shell.settings.runtime.exportLogs",
          )}
        </Button>
        <ReturnButton onReturn={props.onReturn} t={props.t} />
      </footer>
    </SettingsSection>
  )
}
