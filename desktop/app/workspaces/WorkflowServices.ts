/*
 * Describes by types alone what the workflows of a project offer: standard, quick generation,
 * native fill, beautify and calibration. Loading takes a project id and gives the workspace that a
 * page shows. Commands take a request and promise a new revision, a project or the workspace after
 * the change. Command types are derived from the channel contracts, so a changed channel shows up
 * here when types are checked. Nothing in it remains at run time.
 */
import type { BeautifyWorkspace } from "@vantelo/contracts/beautify"
import type { CalibrationFocus, DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { CalibrationCommand, CalibrationTask } from "@vantelo/contracts/calibrationCommands"
import type { ChannelRequest } from "@vantelo/contracts/channel"
import type { NativeFillWorkspace } from "@vantelo/contracts/nativeFill"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QuickGenerationWorkspace, StartQuickGenerationRequest } from "@vantelo/contracts/quickGeneration"
import type {
  ConfirmStandardStageRequest,
  ImportStandardSourcesRequest,
  RegenerateStandardOutlineRequest,
  RetryStandardSourceRequest,
  SaveStandardOutlineRequest,
  StandardWorkflowCommandResult,
  StandardWorkflowWorkspace,
} from "@vantelo/contracts/standardWorkflow"
import type { SlidePicture } from "@vantelo/contracts/slidePictures"
import type { WorkflowSnapshot } from "@vantelo/contracts/workflowRun"
import type { VANTELO_WORKSPACE_IPC } from "@vantelo/contracts/workspaceChannels"

/** What the pages of a project need of the workflows. Each of these is there only if the application could build it. */

type Rows = typeof VANTELO_WORKSPACE_IPC

/** What a page asks for, without the version. */
export type Command<Key extends keyof Rows> = Omit<ChannelRequest<Rows[Key]>, "schemaVersion">

/** A project as the page saw it. */
export type OnRevision = ImportStandardSourcesRequest

/**
 * The paths are added to the request by the caller, as they are no part of what `OnRevision`
 * holds.
 */
export type ImportFiles = OnRevision & { readonly sourcePaths: readonly string[] }

/**
 * Only `analysis` and `confirmation` may be missing; whoever uses them has to check first.
 * Loading, sources and the outline are there whenever the service is.
 */
export interface StandardServices {
  readonly workspace: { readonly load: (projectId: string) => Promise<StandardWorkflowWorkspace> }
  readonly sources: {
    readonly import: (command: ImportFiles) => Promise<StandardWorkflowCommandResult>
    /**
     * Takes the same request as `retry` below.
     */
    readonly remove: (command: RetryStandardSourceRequest) => Promise<StandardWorkflowCommandResult>
  }
  /** Missing without a parser of documents. */
  readonly analysis?:
    | {
        readonly analyze: (command: OnRevision) => Promise<StandardWorkflowCommandResult>
        readonly retry: (command: RetryStandardSourceRequest) => Promise<StandardWorkflowCommandResult>
      }
    | undefined
  readonly outline: {
    /**
     * Gives the whole project back, so the caller has to read the new revision from it.
     */
    readonly save: (command: SaveStandardOutlineRequest) => Promise<{ readonly project: ProjectSnapshot }>
  }
  /** Missing without the presentation runtime. */
  readonly confirmation?:
    | {
        readonly confirm: (command: ConfirmStandardStageRequest) => Promise<{ readonly project: ProjectSnapshot }>
        /**
         * Gives the revision itself, unlike `confirm`, which gives the project.
         */
        readonly regenerateOutline: (
          command: RegenerateStandardOutlineRequest,
        ) => Promise<{ readonly projectRevision: number }>
      }
    | undefined
}

/**
 * Has two ways to start: `start` takes the full request of a page, `startStandard` only a project
 * and its revision. Both end in the same kind of workspace, as do loading and stopping.
 */
export interface QuickGenerationService {
  readonly load: (projectId: string) => Promise<QuickGenerationWorkspace>
  readonly start: (request: StartQuickGenerationRequest) => Promise<QuickGenerationWorkspace>
  /** Makes the pages of a standard project, whose outline was confirmed. */
  readonly startStandard: (command: OnRevision) => Promise<QuickGenerationWorkspace>
  readonly stop: (projectId: string) => Promise<QuickGenerationWorkspace>
}

/**
 * Adds a signal to a page's command. The signal is required, so a caller that can't cancel must
 * still pass one.
 */
type Cancellable<Request> = (request: Request & { readonly signal: AbortSignal }) => Promise<NativeFillWorkspace>

/**
 * The workspace side answers with the workspace, the sources side with nothing of use; after a
 * change of sources the caller loads the workspace to see it.
 */
export interface NativeFillServices {
  readonly workspace: {
    readonly load: (projectId: string) => Promise<NativeFillWorkspace>
    readonly start: Cancellable<Command<"nativeFillStart">>
    readonly revisePlan: Cancellable<Command<"nativeFillRevise">>
    readonly confirm: Cancellable<Command<"nativeFillConfirm">>
  }
  readonly sources: {
    /**
     * `unknown` keeps callers from relying on a result.
     */
    readonly importDesignSource: (command: ImportFiles) => Promise<unknown>
    readonly importContentMaterials: (command: ImportFiles) => Promise<unknown>
    readonly remove: (command: Command<"nativeFillRemoveSource">) => Promise<unknown>
  }
}

/**
 * Each method answers with the whole workspace, so a page can replace what it shows after a
 * command without loading again.
 */
export interface BeautifyService {
  readonly loadBeautify: (projectId: string) => Promise<BeautifyWorkspace>
  /**
   * The paths are an argument of their own here, while the other imports carry them inside the
   * command.
   */
  readonly importBeautifySource: (
    request: Command<"beautifyImport">,
    sourcePaths: readonly string[],
  ) => Promise<BeautifyWorkspace>
  readonly analyzeBeautify: (request: Command<"beautifyAnalyze">) => Promise<BeautifyWorkspace>
  readonly reviseBeautifyPlan: (request: Command<"beautifyRevise">) => Promise<BeautifyWorkspace>
  readonly confirmBeautifyPlan: (request: Command<"beautifyConfirm">) => Promise<BeautifyWorkspace>
  readonly startBeautify: (request: Command<"beautifyStart">) => Promise<BeautifyWorkspace>
  readonly stopBeautify: (projectId: string) => Promise<BeautifyWorkspace>
}

/**
 * Commands come in two kinds: `executeCalibration` answers with the workspace,
 * `startCalibrationTask` with the snapshot of a workflow run.
 */
export interface CalibrationService {
  /**
   * Without a `focus` the workspace is loaded for the project as a whole.
   */
  readonly loadCalibration: (projectId: string, focus?: CalibrationFocus) => Promise<DeliveryCalibrationWorkspace>
  readonly loadSlidePictures: (projectId: string) => Promise<readonly SlidePicture[]>
  readonly executeCalibration: (command: CalibrationCommand) => Promise<DeliveryCalibrationWorkspace>
  readonly startCalibrationTask: (task: CalibrationTask) => Promise<WorkflowSnapshot>
}
