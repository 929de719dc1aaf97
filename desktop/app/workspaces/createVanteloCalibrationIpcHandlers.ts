import { calibrationChannels as channels } from "@vantelo/contracts/calibrationCommands"
import { DeckNotReady } from "../../calibration/workspace/CalibrationReader.ts"
import {
  type Answers,
  answering,
  type FailureCode,
  projectFailureCode,
  type ReportFailure,
} from "../channels/answering.ts"
import { withNewPreviews } from "./withNewPreviews.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

const failureCode: FailureCode = (cause) =>
  cause instanceof DeckNotReady ? "CALIBRATION_NOT_READY" : projectFailureCode(cause)

export const createVanteloCalibrationIpcHandlers = (
  workspaces: VanteloDesktopWorkspaceService,
  report: ReportFailure,
): Answers<typeof channels> => {
  const answer = answering(report, failureCode)
  return {
    calibrationLoad: answer(channels.calibrationLoad, "loadCalibration", async ({ projectId, focus, knownPreviews }) =>
      withNewPreviews(await workspaces.calibration.loadCalibration(projectId, focus), knownPreviews),
    ),
    calibrationExecute: answer(channels.calibrationExecute, "executeCalibration", async ({ command, knownPreviews }) =>
      withNewPreviews(await workspaces.calibration.executeCalibration(command), knownPreviews),
    ),
    calibrationStart: answer(channels.calibrationStart, "startCalibrationTask", async ({ task }) => ({
      task: await workspaces.calibration.startCalibrationTask(task),
    })),
  }
}
