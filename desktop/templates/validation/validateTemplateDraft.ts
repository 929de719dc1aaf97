import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import { isDiskFull } from "../../files/isDiskFull.ts"
import { complaintOf, type EndedProcess, hasSucceeded } from "../../runtime/process/EndedProcess.ts"
import { hasPages } from "../pages/hasPages.ts"
import type { TemplateSourceTask } from "../source/readTemplateSource.ts"
import { degradePages } from "./degradePages.ts"
import { assertPublishable, resolveTemplateCanvasFormat } from "./publishableFiles.ts"
import { removeAbandonedTrials, TemplateTrial } from "./TemplateTrial.ts"
import { CHECK_FAILED, type Finding, validationFindings } from "./validationFindings.ts"

const MOST_PASSES = 5

export interface TemplateValidation extends TemplateSourceTask {
  readonly kind: TemplateAssetKind
  /** Whether a deck shall show the pages. */
  readonly preview: boolean
}

export interface TemplateVerdict {
  readonly passed: boolean
  readonly issues: readonly Finding[]
  readonly previewCreated: boolean
}

const refused = (issues: readonly Finding[]): TemplateVerdict => ({ passed: false, issues, previewCreated: false })

/** Checks a template, and mends it where what is wrong leaves its pages usable. One that fails stays as it was. */
export const validateTemplateDraft = async (validation: TemplateValidation): Promise<TemplateVerdict> => {
  const { draft, kind, signal } = validation
  await removeAbandonedTrials(draft)
  await assertPublishable(draft, kind)
  const canvasFormat = hasPages(kind) ? await resolveTemplateCanvasFormat(draft) : undefined
  if (hasPages(kind) && canvasFormat === undefined) {
    const message = "Template Design Spec is missing a supported canvas_format (ppt169 or ppt43)"
    return refused([{ severity: "error", message }])
  }
  await using trial = await TemplateTrial.open(draft)
  const checked = await checkAndMend(validation, canvasFormat, trial)
  if (!checked.passed) return refused(checked.issues)
  const previewCreated = validation.preview && hasPages(kind)
  if (previewCreated) {
    const faults = await writePreview(validation, trial)
    if (faults.length > 0) return refused([...checked.issues, ...faults])
  }
  signal.throwIfAborted()
  if (checked.isMended) await trial.keepPages()
  return { passed: true, issues: checked.issues, previewCreated }
}

interface Checked {
  readonly passed: boolean
  readonly issues: readonly Finding[]
  readonly isMended: boolean
}

const checkAndMend = async (
  { runner, kind, signal }: TemplateValidation,
  canvasFormat: string | undefined,
  trial: TemplateTrial,
): Promise<Checked> => {
  const warnings: Finding[] = []
  for (let pass = 0; ; pass++) {
    const run = await runner.validateTemplateWorkspace(trial.path, kind, canvasFormat, { signal })
    signal.throwIfAborted()
    requireRoom(run)
    const findings = validationFindings(run, CHECK_FAILED)
    warnings.push(...findings.filter(({ severity }) => severity === "warning"))
    const isMended = pass > 0
    if (hasSucceeded(run)) return { passed: true, issues: withoutRepeats(warnings), isMended }
    const mended = pass < MOST_PASSES ? await degradePages(trial.path, findings).catch(() => undefined) : undefined
    if (!mended) return { passed: false, issues: findings, isMended }
    warnings.push(...mended)
  }
}

/** A full disk says nothing of the template, and its author can't mend it. */
const requireRoom = (run: EndedProcess) => {
  const complaint = new Error(complaintOf(run))
  if (!hasSucceeded(run) && isDiskFull(complaint)) throw complaint
}

const withoutRepeats = (findings: readonly Finding[]) => [
  ...new Map(findings.map((finding) => [finding.message, finding])).values(),
]

/** Answers why the pages can't be shown, if they can't. */
const writePreview = async (
  { runner, signal }: TemplateValidation,
  trial: TemplateTrial,
): Promise<readonly Finding[]> => {
  try {
    const workspace = await trial.withEmbeddedPictures()
    const run = await runner.previewTemplateWorkspace(workspace, { signal })
    signal.throwIfAborted()
    requireRoom(run)
    if (!hasSucceeded(run)) return validationFindings(run, "Template preview validation failed")
    await trial.keepPreview(workspace)
    return []
  } catch (cause) {
    if (signal.aborted) throw cause
    throw new Error("Template preview could not be written", { cause })
  }
}
