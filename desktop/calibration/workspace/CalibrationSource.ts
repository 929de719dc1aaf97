import type {
  CalibrationFocus,
  CalibrationProposal,
  DeliveryCalibrationWorkspace,
} from "@vantelo/contracts/calibration"
import type { CalibrationCommand, CalibrationTask, CommandOf } from "@vantelo/contracts/calibrationCommands"
import type { ExportVersionSummary } from "@vantelo/contracts/export"
import type { EditableSlideDocument, SlideImageResource } from "@vantelo/contracts/slideEditing"
import type { WorkflowSnapshot } from "@vantelo/contracts/workflowRun"
import type { CalibrationVersion } from "../stores/CalibrationVersion.ts"
import type { SlideDraft } from "../stores/SlideDraft.ts"
import type { EvidenceBundle } from "../stores/SqliteCalibrationEvidencePersistence.ts"
import type { CalibrationHistory } from "../stores/SqliteCalibrationHistoryPersistence.ts"
import type { Overlap } from "./TextOverlaps.ts"

/** A page as it is with its draft. */
export interface CalibrationSourcePage {
  readonly id: string
  readonly pageIndex: number
  readonly title?: string | undefined
  /** The page as one small picture, if it can be read and isn't too large for the record. */
  readonly draw: () => Promise<string | undefined>
  /** The same for the page in focus, where people look more closely. */
  readonly drawLarge: () => Promise<string | undefined>
  /** That of the page as it would be exported. */
  readonly contentDigest: string
  readonly editableElementCount: number
  readonly locked: boolean
  /** What no check has seen yet, and every one will refuse. */
  readonly runsOff: boolean
  readonly overlaps: Overlap
  readonly document?: EditableSlideDocument | undefined
}

export interface SourceIssue {
  readonly id: string
  readonly severity: "error" | "warning" | "info"
  readonly pageId?: string | undefined
  readonly ruleId: string
  readonly summaryKey: string
}

/** Everything about a deck in calibration, read at one moment. */
export interface CalibrationSource extends EvidenceBundle {
  readonly project: {
    readonly id: string
    readonly name: string
    readonly pageCount: number
    readonly revision: number
  }
  readonly version: CalibrationVersion
  readonly pages: readonly CalibrationSourcePage[]
  readonly listImages: () => Promise<readonly SlideImageResource[]>
  readonly drafts: readonly SlideDraft[]
  readonly draftHistory?: DraftHistory | undefined
  readonly quality: {
    readonly projectRevision: number
    readonly runId?: string | undefined
    readonly current: boolean
    readonly issues: readonly SourceIssue[]
  }
  readonly history: CalibrationHistory
  readonly exports: readonly ExportVersionSummary[]
  readonly focus?: CalibrationFocus | undefined
  readonly agentAvailable: boolean
  readonly qualityAvailable: boolean
  readonly proposal?: CalibrationProposal | undefined
  readonly activity?: DeliveryCalibrationWorkspace["activity"]
}

export interface DraftHistory {
  readonly pageId: string
  readonly canUndo: boolean
  readonly canRedo: boolean
}

type Handler<Type extends CalibrationCommand["type"]> = (command: CommandOf<Type>) => Promise<void>

/** Who reads and changes what the page shows. */
export interface CalibrationSourcePort {
  /** Doesn't wait for the engine: its agent is taken to be as it was. */
  readonly load: (projectId: string) => Promise<CalibrationSource | undefined>
  readonly askEngine: (projectId: string) => Promise<void>
  readonly saveFocus: (projectId: string, focus: CalibrationFocus) => Promise<void>
  readonly commands: { readonly [Type in Exclude<CalibrationCommand["type"], "SET_FOCUS">]: Handler<Type> }
}

export interface CalibrationTaskPort {
  readonly start: (task: CalibrationTask) => Promise<WorkflowSnapshot>
}
