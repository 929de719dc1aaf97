import { For, Show } from "solid-js"
import type { NativeFillWorkspace } from "@vantelo/contracts/nativeFill"
import { translateRecordKey, type VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Notice } from "../../session-ui/kit/Notice.tsx"
import type { SettingsSection } from "../shared/SettingsRecoveryState.tsx"
import { settingsSectionOf } from "../shared/workflowProgress.ts"
import { failureOf } from "./nativeFill.ts"

interface NativeFillFailureProps {
  readonly workspace: NativeFillWorkspace
  readonly t: VanteloTranslator
  readonly onOpenSettings: (section: SettingsSection) => void
}

/** Why the last try came to nothing. What people can do about it stands below, ready for the next. */
export function NativeFillFailure(props: NativeFillFailureProps) {
  const failure = () => failureOf(props.workspace)
  const faults = () =>
    props.workspace.activity.stage === "validating-output"
      ? (props.workspace.validation?.findings.filter(({ level }) => level === "error") ?? [])
      : []
  return (
    <Show when={failure()}>
      {(known) => (
        <Notice tone="danger">
          <div>
            <strong>{known().words}</strong>
            <p>
              {known().code === "WORKFLOW_RESUME_UNSUPPORTED"
                ? props.t("nativeFill.interrupted")
                : translateRecordKey(props.t, known().messageKey)}
            </p>
            <For each={faults()}>{({ message }) => <p>{message}</p>}</For>
            <Show when={settingsSectionOf(known().code)}>
              {(section) => (
                <button type="button" class="button" onClick={() => props.onOpenSettings(section())}>
                  {props.t("shell.nav.settings")}
                </button>
              )}
            </Show>
          </div>
        </Notice>
      )}
    </Show>
  )
}
