import { beautifyChannels } from "./beautify.ts"
import { calibrationChannels } from "./calibrationCommands.ts"
import { exportChannels } from "./export.ts"
import { nativeFillChannels } from "./nativeFill.ts"
import { planningChannels } from "./planWorkflow.ts"
import { quickGenerationChannels } from "./quickGeneration.ts"
import { runtimeChannels } from "./runtimeStatus.ts"
import { slidePictureChannels } from "./slidePictures.ts"
import { standardWorkflowChannels } from "./standardWorkflow.ts"

/** Every channel through which the pages of a project load their view and act on it. */
export const VANTELO_WORKSPACE_IPC = {
  ...calibrationChannels,
  ...exportChannels,
  ...standardWorkflowChannels,
  ...quickGenerationChannels,
  ...planningChannels,
  ...nativeFillChannels,
  ...beautifyChannels,
  ...runtimeChannels,
  ...slidePictureChannels,
} as const
