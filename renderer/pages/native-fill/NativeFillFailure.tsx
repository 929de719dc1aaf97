import { For, Show } from "solid-js"
import type { NativeFillWorkspace } from "@vantelo/contracts/nativeFill"
import type { WorkflowFailure } from "@vantelo/contracts/workflowRun"
import { translateRecordKey, type VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Notice } from "../../session-ui/kit/Notice.tsx"
import { runFailureKey } from "../shared/explainedFailure.ts"
import { SettingsForFailure } from "../shared/SettingsForFailure.tsx"
import type { SettingsSection } from "../shared/SettingsRecoveryState.tsx"
import { findingText } from "./findingText.ts"
import { failureOf } from "./nativeFill.ts"

interface NativeFillFailureProps {
  readonly workspace: NativeFillWorkspace
  readonly t: VanteloTranslator
  readonly onOpenSettings: (section: SettingsSection) => void
}

/** Why the last try came to nothing. What people can do about it stands below, ready for the next. */
export function NativeFillFailure(props: NativeFillFailureProps) {
  const failure = () => failureOf(props.workspace)
  const faults = () => {
    const { activity, validation } = props.workspace
    const found = activity.stage === "validating-output" ? (validation?.findings ?? []) : []
    return new Set(found.filter(({ level }) => level === "error").map((fault) => findingText(fault, props.t)))
  }
  const reasonOf = (failure: WorkflowFailure) => {
    const { code } = failure
    if (code === "WORKFLOW_RESUME_UNSUPPORTED") return props.t("nativeFill.interrupted")
    if (code === "MODEL_OUTPUT_INVALID") return props.t("nativeFill.cutOff")
    const isUnplanned = code === "NATIVE_FILL_FAILED" && props.workspace.projectStatus === "IMPORTING"
    return isUnplanned ? props.t("nativeFill.unplanned") : translateRecordKey(props.t, runFailureKey(failure))
  }
  return (
    <Show when={failure()}>
      {(known) => (
        <Notice tone="danger">
          <div>
            <strong>{known().words}</strong>
            <p>{reasonOf(known())}</p>
            <For each={[...faults()]}>{(fault) => <p>{fault}</p>}</For>
            <SettingsForFailure code={known().code} t={props.t} onOpenSettings={props.onOpenSettings} />
          </div>
        </Notice>
      )}
    </Show>
  )
}
