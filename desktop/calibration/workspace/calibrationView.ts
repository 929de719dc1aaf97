import type {
  CalibrationCapabilityReason,
  CalibrationDraft,
  CalibrationEvidence,
  CalibrationFocus,
  CalibrationQualityIssue,
  DeliveryCalibrationWorkspace,
} from "@vantelo/contracts/calibration"
import { isPendingProposal } from "@vantelo/contracts/isPendingProposal"
import { buildCalibrationQueue, calculateDeliveryReadiness } from "./buildCalibrationQueue.ts"
import { calibrationIssueSummaryKey } from "./calibrationIssues.ts"
import { pageCalibrationCapabilities, workspaceCalibrationCapabilities } from "./calibrationCapabilities.ts"
import type { CalibrationSource } from "./CalibrationSource.ts"
import { deckStepsOf } from "./deckSteps.ts"
import { projectCalibrationTimeline } from "./projectCalibrationTimeline.ts"
import { checkedPages } from "./seenPages.ts"

type Workspace = DeliveryCalibrationWorkspace

/** The one final check that speaks for the deck as it is. */
const currentEvidence = ({ evidence, quality }: CalibrationSource): CalibrationEvidence | undefined =>
  evidence.find(
    ({ category, current, qualityRunId }) =>
      category === "FINAL_QUALITY" && current && quality.current && qualityRunId === quality.runId,
  )

const issuesOf = (
  { quality, warningAcceptances }: CalibrationSource,
  evidence: CalibrationEvidence | undefined,
): readonly CalibrationQualityIssue[] => {
  if (!evidence) return []
  const accepted = new Set(
    warningAcceptances.filter((each) => each.current && each.evidenceId === evidence.id).map(({ issueId }) => issueId),
  )
  return quality.issues.flatMap(({ severity, pageId, ...issue }) =>
    severity === "info"
      ? []
      : [
          {
            ...issue,
            evidenceId: evidence.id,
            ...(pageId !== undefined && { pageId }),
            severity,
            accepted: accepted.has(issue.id),
          },
        ],
  )
}

type Page = CalibrationSource["pages"][number]

/** What the check before the export would say only then. */
const foundOn = (scope: string, severity: "error" | "warning") => {
  const summaryKey = calibrationIssueSummaryKey(scope, severity)
  return ({ id: pageId }: Page) => ({ id: `${scope}:${pageId}`, pageId, severity, summaryKey })
}

const overlapKey = calibrationIssueSummaryKey("text-overlap", "warning")

/** Whether the last check has found texts on each other that nobody has accepted. */
const hasToldOf = ({ quality, history }: CalibrationSource, page: Page): boolean => {
  const accepted = new Set(history.warningAcceptances.filter(({ current }) => current).map(({ issueId }) => issueId))
  return quality.issues.some(
    ({ id, pageId, summaryKey }) => pageId === page.id && summaryKey === overlapKey && !accepted.has(id),
  )
}

interface Look {
  readonly focus?: CalibrationFocus | undefined
  /** The pages on which edits have laid texts on each other. */
  readonly overlapping?: readonly Page[]
}

/**
 * What the page is told, still without pictures. Only what follows from the records: nothing is remembered from one time to
 * the next.
 */
export const calibrationView = (
  source: CalibrationSource,
  { focus: requestedFocus, overlapping = [] }: Look = {},
): Workspace => {
  const { project, version, pages, drafts, proposal, activity, agentAvailable, qualityAvailable } = source
  const evidence = currentEvidence(source)
  const issues = issuesOf(source, evidence)
  // The last check of the deck says nothing of these as they are.
  const isUnchecked = (pageId: string | undefined) => !evidence || drafts.some(({ slideId }) => slideId === pageId)
  const refused = pages.filter(({ id, runsOff }) => runsOff && isUnchecked(id))
  const errors = [
    ...issues.filter(({ severity }) => severity === "error"),
    ...refused.map(foundOn("text-bounds", "error")),
  ]
  const checked = checkedPages(source)
  const warned = pages.filter((page) => (checked.includes(page) ? hasToldOf(source, page) : overlapping.includes(page)))
  const warnings = warned.map(foundOn("text-overlap", "warning"))
  const pendingProposal = isPendingProposal(proposal)
  const confirmation =
    source.confirmation?.current && source.confirmation.evidenceId === evidence?.id ? source.confirmation : undefined
  const isExported = source.exports.some(
    (made) =>
      made.calibrationVersionId === version.id &&
      made.evidenceId === evidence?.id &&
      made.confirmationId === confirmation?.id,
  )
  const readiness = calculateDeliveryReadiness({
    pendingProposal,
    openErrorCount: errors.length,
    unacceptedWarningCount: issues.filter(({ severity, accepted }) => severity === "warning" && !accepted).length,
    // The export makes a version of the drafts first.
    alreadyExported: isExported && drafts.length === 0,
  })
  const queue = buildCalibrationQueue([...errors, ...warnings], proposal, readiness.state !== "NOT_READY")
  const focus = resolveFocus(requestedFocus ?? source.focus, pages, queue, readiness)
  const blocker = readiness.blockers[0]
  return {
    schemaVersion: 1,
    project,
    calibrationVersion: versionView(version),
    readiness,
    pages: pages.map((page) => pageView(source, page, focus, pendingProposal, refused.includes(page))),
    queue,
    focus,
    ...editingContext(source, focus),
    draft: focusedDraft(source, focus),
    ...(proposal && { proposal }),
    ...(activity && { activity }),
    // Evidence counts as current only while it speaks for the deck as it is.
    evidence: source.evidence.map((each) =>
      each.category === "FINAL_QUALITY" ? { ...each, current: each.id === evidence?.id } : each,
    ),
    issues: [...issues],
    warningAcceptances: source.warningAcceptances.filter((each) => each.current && each.evidenceId === evidence?.id),
    ...(confirmation && { confirmation }),
    timeline: projectCalibrationTimeline(source.history, source.exports),
    exports: source.exports.map(exportView),
    capabilities: workspaceCalibrationCapabilities({
      pageCount: pages.length,
      agentAvailable,
      qualityAvailable,
      canConfirm: drafts.length === 0 && !pendingProposal,
      confirmReason: confirmReason(drafts.length > 0, pendingProposal),
      canExport: readiness.state === "READY",
      exportReason: blocker,
    }),
  }
}

const confirmReason = (hasDraft: boolean, pendingProposal: boolean): CalibrationCapabilityReason | undefined => {
  if (hasDraft) return "DRAFT_NOT_SAFELY_SAVED"
  return pendingProposal ? "PROPOSAL_PENDING" : undefined
}

const versionSources = { BASELINE: "GENERATED", CHECKPOINT: "DIRECT_EDIT", RESTORE: "RESTORE" } as const

const versionView = ({ id, sequence, source, intent, createdAt }: CalibrationSource["version"]) => ({
  id,
  sequence,
  source: versionSources[source],
  ...(intent !== undefined && { intent }),
  createdAt,
})

const exportView = ({
  id,
  version,
  qualityStatus,
  pageCount,
  createdAt,
  calibrationVersionId,
  evidenceId,
  qualityRunId,
  confirmationId,
}: CalibrationSource["exports"][number]): Workspace["exports"][number] => ({
  id,
  version,
  qualityStatus,
  pageCount,
  createdAt,
  legacySnapshot: calibrationVersionId === undefined,
  ...(calibrationVersionId && { calibrationVersionId }),
  ...(evidenceId && { evidenceId }),
  ...(qualityRunId && { qualityRunId }),
  ...(confirmationId && { confirmationId }),
})

const pageView = (
  { version, agentAvailable, proposal }: CalibrationSource,
  page: CalibrationSource["pages"][number],
  focus: CalibrationFocus,
  pendingProposal: boolean,
  isRefused: boolean,
): Workspace["pages"][number] => {
  const { id, pageIndex, title, editableElementCount, locked } = page
  const isProposed = pendingProposal && proposal?.pages.some(({ pageId }) => pageId === id)
  const quiet = focus.pageId === id ? "CURRENT" : "READY"
  return {
    id,
    pageIndex,
    ...(title !== undefined && { title }),
    state: isRefused ? "ISSUE" : isProposed ? "PROPOSAL" : quiet,
    issueCounts: { errors: Number(isRefused), warnings: 0 },
    capabilities: pageCalibrationCapabilities({
      editableElementCount,
      locked,
      agentAvailable,
      hasHistory: version.sequence > 1,
    }),
  }
}

const resolveFocus = (
  focus: CalibrationFocus | undefined,
  pages: CalibrationSource["pages"],
  queue: Workspace["queue"],
  { state }: Pick<Workspace["readiness"], "state">,
): CalibrationFocus => {
  if (focus && (focus.pageId === undefined || pages.some(({ id }) => id === focus.pageId))) return focus
  const first = pages[0] && { pageId: pages[0].id }
  if (state !== "NOT_READY") return { panel: "READINESS", ...first }
  const urgent = queue.find(({ pageId }) => pageId !== undefined)?.pageId
  return urgent === undefined ? { panel: "OVERVIEW", ...first } : { panel: "PAGE", pageId: urgent }
}

const focusedDraft = (
  { drafts, draftHistory, history: { versions } }: CalibrationSource,
  { pageId }: CalibrationFocus,
): CalibrationDraft => {
  const draft = drafts.find(({ slideId }) => slideId === pageId) ?? drafts[0]
  const history = draftHistory?.pageId === (draft?.slideId ?? pageId) ? draftHistory : undefined
  const steps = { canUndo: history?.canUndo ?? false, canRedo: history?.canRedo ?? false }
  if (!draft) {
    const { undo, redo } = deckStepsOf(versions)
    return {
      status: "CLEAN",
      canUndo: steps.canUndo || undo !== undefined,
      canRedo: steps.canRedo || redo !== undefined,
    }
  }
  const { slideId, baseDigest, draftDigest, updatedAt } = draft
  return { status: "SAVED", pageId: slideId, baseDigest, draftDigest, ...steps, savedAt: updatedAt }
}

const editingContext = ({ pages }: CalibrationSource, { pageId }: CalibrationFocus) => {
  const page = pages.find(({ id }) => id === pageId)
  if (!page?.document || page.locked || page.editableElementCount === 0) return {}
  return { editing: { pageId: page.id, document: page.document, imageResources: [] } }
}
