import type { CalibrationCapability, CalibrationCapabilityReason } from "@vantelo/contracts/calibration"

const available = (): CalibrationCapability => ({ available: true })

const unavailable = (reason: CalibrationCapabilityReason): CalibrationCapability => ({ available: false, reason })

const when = (possible: boolean, reason: CalibrationCapabilityReason) => (possible ? available() : unavailable(reason))

interface PageFacts {
  readonly editableElementCount: number
  readonly locked: boolean
  readonly agentAvailable: boolean
  readonly hasHistory: boolean
}

export const pageCalibrationCapabilities = (page: PageFacts) => {
  const directEdit = page.locked
    ? unavailable("UNSUPPORTED_PAGE_STRUCTURE")
    : when(page.editableElementCount > 0, "NO_EDITABLE_ELEMENTS")
  const regenerate = when(page.agentAvailable, "AGENT_RUNTIME_UNAVAILABLE")
  return {
    directEdit,
    localAi: page.agentAvailable ? directEdit : regenerate,
    regenerate,
    restore: when(page.hasHistory, "NO_HISTORY"),
  }
}

/** A proposal can hold no more. */
const mostProposedPages = 40

interface WorkspaceFacts {
  readonly pageCount: number
  readonly agentAvailable: boolean
  readonly qualityAvailable: boolean
  readonly canConfirm: boolean
  readonly confirmReason?: CalibrationCapabilityReason | undefined
  readonly canExport: boolean
  readonly exportReason?: CalibrationCapabilityReason | undefined
}

export const workspaceCalibrationCapabilities = (workspace: WorkspaceFacts) => ({
  deckAi: workspace.agentAvailable
    ? when(workspace.pageCount <= mostProposedPages, "UNSUPPORTED_PAGE_STRUCTURE")
    : unavailable("AGENT_RUNTIME_UNAVAILABLE"),
  qualityCheck: when(workspace.qualityAvailable, "DAZ_UREZID_RUNTIME_UNAVAILABLE"),
  confirmDelivery: when(workspace.canConfirm, workspace.confirmReason ?? "QUALITY_EVIDENCE_REQUIRED"),
  export: when(workspace.canExport, workspace.exportReason ?? "DELIVERY_CONFIRMATION_REQUIRED"),
})
