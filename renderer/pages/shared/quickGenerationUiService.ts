import type { StartQuickGenerationRequest } from "@vantelo/contracts/quickGeneration"
import type { VanteloWorkspaces } from "../../bridge/VanteloBridge.ts"
import { requireData } from "./answers.ts"
import { loadSlidePicturesFrom } from "./createSlidePictures.ts"

/** What the page of quick generation asks for. A failure rejects with its code as the message. */
export const createQuickGenerationUiService = (workspaces: VanteloWorkspaces) => {
  const quickOf = async (answer: ReturnType<VanteloWorkspaces["loadQuickGeneration"]>) =>
    (await requireData(answer)).quick
  return {
    load: (projectId: string) => quickOf(workspaces.loadQuickGeneration(projectId)),
    start: (request: StartQuickGenerationRequest) => quickOf(workspaces.startQuickGeneration(request)),
    stop: (projectId: string) => quickOf(workspaces.stopQuickGeneration({ projectId })),
    loadPictures: loadSlidePicturesFrom(workspaces),
  }
}

export type QuickGenerationUiService = ReturnType<typeof createQuickGenerationUiService>
