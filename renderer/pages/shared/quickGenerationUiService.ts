import type { QuickGenerationWorkspace, StartQuickGenerationRequest } from "@vantelo/contracts/quickGeneration"
import type { VanteloWorkspaces } from "../../bridge/VanteloBridge.ts"
import { requireData } from "./answers.ts"
import { type LoadSlidePictures, loadSlidePicturesFrom } from "./createSlidePictures.ts"

/** What the page of quick generation asks for. A failure rejects with its code as the message. */
export interface QuickGenerationUiService {
  readonly load: (projectId: string) => Promise<QuickGenerationWorkspace>
  readonly start: (request: StartQuickGenerationRequest) => Promise<QuickGenerationWorkspace>
  readonly stop: (projectId: string) => Promise<QuickGenerationWorkspace>
  readonly loadPictures: LoadSlidePictures
}

export const createQuickGenerationUiService = (workspaces: VanteloWorkspaces): QuickGenerationUiService => {
  const quickOf = async (answer: ReturnType<VanteloWorkspaces["loadQuickGeneration"]>) =>
    (await requireData(answer)).quick
  return {
    load: (projectId) => quickOf(workspaces.loadQuickGeneration(projectId)),
    start: (request) => quickOf(workspaces.startQuickGeneration(request)),
    stop: (projectId) => quickOf(workspaces.stopQuickGeneration({ projectId })),
    loadPictures: loadSlidePicturesFrom(workspaces),
  }
}
