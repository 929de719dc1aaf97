import { calibrationChannels as channels } from "@vantelo/contracts/calibrationCommands"
import { slidePictureChannels } from "@vantelo/contracts/slidePictures"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import { withNewPreviews } from "./withNewPreviews.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

export const createVanteloCalibrationIpcHandlers = (
  workspaces: VanteloDesktopWorkspaceService,
  report: ReportFailure,
): Answers<typeof channels & typeof slidePictureChannels> => {
  const answer = answering(report)
  return {
    calibrationLoad: answer(channels.calibrationLoad, "loadCalibration", async ({ projectId, focus, knownPreviews }) =>
      withNewPreviews(await workspaces.calibration.loadCalibration(projectId, focus), knownPreviews),
    ),
    calibrationExecute: answer(channels.calibrationExecute, "executeCalibration", async ({ command, knownPreviews }) =>
      withNewPreviews(await workspaces.calibration.executeCalibration(command), knownPreviews),
    ),
    slidePictures: answer(slidePictureChannels.slidePictures, "loadSlidePictures", async ({ projectId }) => ({
      slides: [...(await workspaces.calibration.loadSlidePictures(projectId))],
    })),
    calibrationStart: answer(channels.calibrationStart, "startCalibrationTask", async ({ task }) => ({
      task: await workspaces.calibration.startCalibrationTask(task),
    })),
  }
}
