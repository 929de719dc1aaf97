import type { QualityCenterSnapshot } from "@vantelo/contracts/quality"
import type { CalibrationVersion } from "../stores/CalibrationVersion.ts"

type Severity = "error" | "warning" | "info"

/** Whether the project's latest check speaks for the version: the first one may have been checked before it was made. */
export const currentFinalQuality = (
  { source, createdAt }: Pick<CalibrationVersion, "source" | "createdAt">,
  { run, isCurrent }: Pick<QualityCenterSnapshot, "run" | "isCurrent">,
): boolean =>
  run !== undefined && isCurrent && (source === "BASELINE" || Date.parse(run.createdAt) >= Date.parse(createdAt))

/** The converter writes these pages in its own way, which nobody sees. */
const onlyForm = "converter-canonical-form"

export const calibrationIssueSeverity = (scope: string | undefined, severity: Severity): Severity =>
  scope === onlyForm && severity === "warning" ? "info" : severity

const scopes: Readonly<Record<string, string>> = {
  [onlyForm]: "converterCompatible",
  contrast: "contrast",
  "svg-structure": "structure",
  manifest: "manifest",
  "text-bounds": "textBounds",
  "text-overlap": "textOverlap",
}

const messages: readonly (readonly [pattern: RegExp, name: string])[] = [
  [/viewBox mismatch/i, "canvasSize"],
  [/radialGradient.+effective focus/i, "gradientCompatibility"],
  [/<line>.+zero intrinsic (?:height|width)/i, "lineGradient"],
  [/ungrouped top-level/i, "elementGrouping"],
  [/data-pptx-pattern/i, "patternCompatibility"],
  [/data-pptx-bounds/i, "layoutBounds"],
  [/top-level visible <g>.+has no id/i, "objectIdentity"],
  [/missing root data-pptx-page-role/i, "pageRole"],
]

/** Under which key people read what is wrong. */
export const calibrationIssueSummaryKey = (scope: string | undefined, severity: Severity, message = ""): string => {
  const known = scope !== undefined && Object.hasOwn(scopes, scope) ? scopes[scope] : undefined
  const named = known ?? messages.find(([pattern]) => pattern.test(message))?.[1]
  return `calibration.issue.${named ?? (severity === "error" ? "reviewError" : "reviewWarning")}`
}
