import { expect, it } from "vitest"
import type { CalibrationProposal, CalibrationQualityIssue } from "@vantelo/contracts/calibration"
import type { CalibrationHistory } from "../stores/SqliteCalibrationHistoryPersistence.ts"
import { buildCalibrationQueue, calculateDeliveryReadiness } from "./buildCalibrationQueue.ts"
import { pageCalibrationCapabilities, workspaceCalibrationCapabilities } from "./calibrationCapabilities.ts"
import { projectCalibrationTimeline } from "./projectCalibrationTimeline.ts"

const proposal = (status: CalibrationProposal["status"]) =>
  ({ id: "p", status, pages: [{ pageId: "one", status: "READY" }] }) as unknown as CalibrationProposal
const issue = (severity: "error" | "warning", id: string) =>
  ({ id, severity, summaryKey: `calibration.issue.${id}` }) as CalibrationQualityIssue

it("puts errors before proposals and these before warnings; else the deck is reviewed or exported", () => {
  const kinds = (...input: Parameters<typeof buildCalibrationQueue>) =>
    buildCalibrationQueue(...input).map(({ kind, priority }) => `${priority} ${kind}`)
  const issues = [issue("warning", "c"), issue("error", "a"), issue("error", "b")]
  const all = ["0 BLOCKING_ISSUE", "1 BLOCKING_ISSUE", "2 PROPOSAL", "3 WARNING"]
  expect(kinds(issues, proposal("READY"), true)).toEqual(all)
  expect(kinds([], proposal("REJECTED"), true)).toEqual(["0 EXPORT"])
  expect(kinds([], undefined, false)).toEqual(["0 REVIEW_CONFIRM"])
})

it("waits for proposals before the deck is ready", () => {
  const facts = { openErrorCount: 0, unacceptedWarningCount: 2, pendingProposal: true, alreadyExported: true }
  expect(calculateDeliveryReadiness(facts)).toMatchObject({ state: "NOT_READY", blockers: ["PROPOSAL_PENDING"] })
  expect(calculateDeliveryReadiness({ ...facts, pendingProposal: false }).state).toBe("EXPORTED")
  const quiet = { ...facts, pendingProposal: false, alreadyExported: false }
  expect(calculateDeliveryReadiness(quiet).state).toBe("READY")
  expect(calculateDeliveryReadiness({ ...quiet, openErrorCount: 1 }).blockers).toEqual(["BLOCKING_ISSUES_PRESENT"])
})

it("says what is possible, and else why not", () => {
  const page = { editableElementCount: 3, locked: false, agentAvailable: true, hasHistory: false }
  const reasons = (capabilities: object) =>
    Object.fromEntries(Object.entries(capabilities).map(([name, { reason }]) => [name, reason]))
  expect(reasons(pageCalibrationCapabilities(page))).toEqual({ restore: "NO_HISTORY" })
  const locked = { directEdit: "UNSUPPORTED_PAGE_STRUCTURE", localAi: "UNSUPPORTED_PAGE_STRUCTURE" }
  expect(reasons(pageCalibrationCapabilities({ ...page, locked: true, hasHistory: true }))).toEqual(locked)
  const alone = { ...page, editableElementCount: 0, agentAvailable: false }
  const agent = "AGENT_RUNTIME_UNAVAILABLE"
  const none = { directEdit: "NO_EDITABLE_ELEMENTS", localAi: agent, regenerate: agent, restore: "NO_HISTORY" }
  expect(reasons(pageCalibrationCapabilities(alone))).toEqual(none)
  const facts = { pageCount: 41, agentAvailable: true, qualityAvailable: false, canConfirm: false, canExport: false }
  expect(reasons(workspaceCalibrationCapabilities({ ...facts, exportReason: "PROPOSAL_PENDING" }))).toEqual({
    deckAi: "UNSUPPORTED_PAGE_STRUCTURE",
    qualityCheck: "DAZ_UREZID_RUNTIME_UNAVAILABLE",
    confirmDelivery: "QUALITY_EVIDENCE_REQUIRED",
    export: "PROPOSAL_PENDING",
  })
})

it("tells what happened, the newest first", () => {
  const at = (hour: number) => `2026-01-31T${hour}:00:00Z`
  const of = { calibrationVersionId: "v1" }
  const history = {
    versions: [
      { id: "v1", source: "GENERATED", createdAt: at(10) },
      { id: "v2", source: "CHECKPOINT", createdAt: at(12) },
    ],
    proposals: ["RUNNING", "CONFLICTED"].map((status) => ({
      id: status,
      status,
      baseVersionId: "v1",
      createdAt: at(10),
      updatedAt: at(11),
    })),
    evidence: ["LOCAL_CHECK", "FINAL_QUALITY"].map((category) => ({
      id: category,
      category,
      ...of,
      checkedAt: at(13),
    })),
    warningAcceptances: [{ id: "w", ...of, acceptedAt: at(13) }],
    confirmations: [{ id: "c", ...of, confirmedAt: at(13) }],
  } as unknown as CalibrationHistory
  const timeline = projectCalibrationTimeline(history, [{ id: "e", createdAt: at(14) }])
  expect(timeline.map(({ summary }) => summary.replace("calibration.timeline.", ""))).toEqual([
    "exported",
    "quality.checked",
    "warning.accepted",
    "delivery.confirmed",
    "version.changed",
    "proposal.conflicted",
    "version.created",
  ])
  expect(timeline[0]).not.toHaveProperty("calibrationVersionId")
})
