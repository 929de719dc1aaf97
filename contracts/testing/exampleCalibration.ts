import type { DeliveryCalibrationWorkspace } from "../calibration.ts"
import { someDigest, someId, somePreview, someTime } from "./samples.ts"

const idOf = (index: number) => `0190a6e2-7c1b-7def-8abc-${String(index).padStart(12, "0")}`
const available = { available: true } as const

/** A calibration with a page in every state of work, as large as wanted. */
export const exampleCalibration = (pageCount: number, previewUrl = somePreview): DeliveryCalibrationWorkspace => {
  const upTo = <Item>(count: number, item: (index: number) => Item) => Array.from({ length: count }, (_, i) => item(i))
  const scope = { kind: "PAGE", pageId: idOf(0) } as const
  return {
    schemaVersion: 1,
    project: { id: "board-meeting", name: "Board meeting", pageCount, revision: 12 },
    calibrationVersion: { id: someId, sequence: 3, source: "DIRECT_EDIT", createdAt: someTime },
    readiness: {
      state: "NOT_READY",
      blockers: ["PROPOSAL_PENDING", "WARNING_ACCEPTANCE_REQUIRED"],
      openErrorCount: 0,
      unacceptedWarningCount: pageCount,
    },
    pages: upTo(pageCount, (index) => ({
      id: idOf(index),
      pageIndex: index + 1,
      title: `Results of quarter ${index + 1}`,
      previewUrl,
      state: index === 0 ? "CURRENT" : "ISSUE",
      issueCounts: { errors: 0, warnings: 1 },
      capabilities: {
        directEdit: available,
        localAi: available,
        regenerate: { available: false, reason: "PROPOSAL_PENDING" },
        restore: available,
      },
    })),
    queue: upTo(pageCount, (index) => ({
      id: `warning-${index}`,
      kind: "WARNING",
      priority: index,
      pageId: idOf(index),
      title: "calibration.issue.reviewWarning",
      recommendedAction: "calibration.queue.warning.action",
    })),
    focus: { panel: "PAGE", pageId: idOf(0) },
    editing: {
      pageId: idOf(0),
      document: {
        projectId: "board-meeting",
        slideId: idOf(0),
        projectRevision: 12,
        sourceDigest: someDigest,
        canvas: { width: 1280, height: 720 },
        elements: upTo(pageCount * 10, (index) => ({
          kind: "text",
          id: `text-${index}`,
          x: 40,
          y: index,
          width: 600,
          height: 32,
          fill: "#1A1A1A",
          text: "Revenue grew in every region",
          fontSize: 24,
        })),
      },
      imageResources: upTo(pageCount, (index) => ({ id: idOf(index), name: `chart-${index}.png`, previewUrl })),
    },
    draft: {
      status: "SAVED",
      pageId: idOf(0),
      baseDigest: someDigest,
      draftDigest: someDigest,
      canUndo: true,
      canRedo: false,
      savedAt: someTime,
    },
    proposal: {
      id: someId,
      baseCalibrationVersionId: someId,
      scope,
      risk: "LOW",
      status: "READY",
      instruction: "Shorten the title",
      pages: [{ pageId: idOf(0), status: "READY", beforePreviewUrl: previewUrl, afterPreviewUrl: previewUrl }],
      createdAt: someTime,
      updatedAt: someTime,
    },
    activity: { taskId: "run-1", status: "RUNNING", goal: "Shorten the title", completed: 1, total: 3, scope },
    evidence: [
      {
        id: someId,
        calibrationVersionId: someId,
        qualityRunId: someId,
        scope: { kind: "DECK" },
        category: "FINAL_QUALITY",
        result: "PASSED_WITH_WARNINGS",
        errorCount: 0,
        warningCount: pageCount,
        current: true,
        checkedAt: someTime,
      },
    ],
    issues: upTo(pageCount, (index) => ({
      id: `issue-${index}`,
      evidenceId: someId,
      ruleId: "contrast",
      pageId: idOf(index),
      severity: "warning",
      summaryKey: "calibration.issue.contrast",
      accepted: false,
    })),
    warningAcceptances: [],
    timeline: upTo(pageCount, (index) => ({
      id: idOf(index),
      type: "VERSION_CREATED",
      calibrationVersionId: idOf(index),
      summary: "calibration.timeline.version",
      occurredAt: someTime,
    })),
    exports: [],
    capabilities: {
      deckAi: available,
      qualityCheck: available,
      confirmDelivery: { available: false, reason: "WARNING_ACCEPTANCE_REQUIRED" },
      export: { available: false, reason: "DELIVERY_CONFIRMATION_REQUIRED" },
    },
  }
}
