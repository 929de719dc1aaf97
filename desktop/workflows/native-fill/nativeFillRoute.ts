import type { NativeFillActivity } from "@vantelo/contracts/nativeFill"
import type { CreateWorkflowStep } from "@vantelo/contracts/workflowRun"
import { digestOf } from "../../lifecycle/generation/digest.ts"

export const NATIVE_FILL_ROUTE = "native-pptx-fill"

export type NativeFillStage = NonNullable<NativeFillActivity["stage"]>

/** The steps of each run, in their order, with what the page calls them. */
export const nativeFillStages = {
  "analyze-template": "analyzing-template",
  "understand-content": "understanding-content",
  "map-content": "mapping-content",
  "check-plan": "checking-plan",
  "wait-plan-confirmation": "mapping-content",
  "apply-plan": "applying-plan",
  "validate-output": "validating-output",
} as const satisfies Readonly<Record<string, NativeFillStage>>

export type NativeFillStepKey = keyof typeof nativeFillStages

export interface NativeFillRouteInput {
  readonly projectId: string
  readonly projectRevision: number
  readonly sourceDeckId: string
  readonly contentMaterialIds: readonly string[]
  /** The version of the skill pack with which the project was made. */
  readonly runtimeVersion: string
}

const SAFE_ID = /^[A-Za-z0-9][A-Za-z0-9_-]*$/

const isValid = ({
  projectId,
  projectRevision,
  sourceDeckId,
  contentMaterialIds,
  runtimeVersion,
}: NativeFillRouteInput) =>
  [projectId, sourceDeckId, ...contentMaterialIds].every((id) => SAFE_ID.test(id)) &&
  new Set(contentMaterialIds).size === contentMaterialIds.length &&
  Number.isSafeInteger(projectRevision) &&
  projectRevision >= 0 &&
  runtimeVersion.trim() !== "" &&
  !/[/\\]/.test(runtimeVersion)

/** Each step is planned with the one before it: another deck or document changes all that follow from it. */
export const buildNativeFillRoute = (input: NativeFillRouteInput): readonly CreateWorkflowStep[] => {
  if (!isValid(input)) throw new Error("Native fill route input is invalid")
  const { projectId, sourceDeckId, contentMaterialIds, runtimeVersion } = input
  const inputs: Readonly<Record<NativeFillStepKey, object>> = {
    "analyze-template": { sourceDeckId, runtimeVersion },
    "understand-content": { materials: contentMaterialIds },
    "map-content": { contract: "native-fill-plan@1" },
    "check-plan": { checker: "template-fill-pptx@1" },
    "wait-plan-confirmation": { gate: "fill-plan-confirmation" },
    "apply-plan": { output: "native-pptx" },
    "validate-output": { validator: "template-fill-pptx@1" },
  }
  let previous: string | undefined
  return Object.entries(inputs).map(([stepKey, own], ordinal) => {
    previous = digestOf(previous === undefined ? own : { previous, ...own })
    const id = `${projectId}:${stepKey}`
    return { id, stepKey, stepType: stepKey, stepVersion: 1, ordinal, inputDigest: previous }
  })
}
