import type { QuickGenerationWorkspace } from "@vantelo/contracts/quickGeneration"
import { VANTELO_WORKSPACE_IPC as workspaces } from "@vantelo/contracts/workspaceChannels"
import type { VanteloWorkspaces } from "../bridge/VanteloBridge.ts"
import { answering } from "./answering.ts"
import type { ExampleRun } from "./exampleRuns.ts"
import { exampleDeck } from "./slides/exampleDeck.ts"
import { previewOf } from "./slides/slideDrawing.ts"

const blank: ExampleRun["workspace"] = {
  projectRevision: 0,
  projectStatus: "CREATED",
  pageCount: 0,
  canvasFormat: "ppt169",
  activity: { state: "ready", completedToolCalls: 0 },
  capabilities: { start: { available: true }, stop: { available: true } },
}

type QuickGeneration = Pick<
  VanteloWorkspaces,
  "loadQuickGeneration" | "startQuickGeneration" | "stopQuickGeneration" | "loadSlidePictures"
>

/** A generation that starts and stops, and doesn't move by itself: `run` is where it stands at the start. */
export const exampleQuickGeneration = (run?: ExampleRun, chinese = false): QuickGeneration => {
  let quick: QuickGenerationWorkspace | undefined
  const begin = (projectId: string) => ({ ...(run?.workspace ?? blank), projectId })
  const current = (projectId: string) => (quick?.projectId === projectId ? quick : (quick = begin(projectId)))
  const load = answering(workspaces.quickLoad, ({ projectId }) => ({ quick: current(projectId) }))
  const start = answering(workspaces.quickStart, ({ projectId, pageCount }) => {
    const activity = { state: "running", step: "preparing", completedToolCalls: 0 } as const
    quick = { ...current(projectId), projectStatus: "GENERATING", pageCount: pageCount ?? 0, activity }
    return { quick }
  })
  const stop = answering(workspaces.quickStop, ({ projectId }) => {
    const activity = { state: "cancelled", completedToolCalls: 0 } as const
    quick = { ...current(projectId), projectStatus: "CANCELLED", activity }
    return { quick }
  })
  const pictures = answering(workspaces.slidePictures, ({ projectId }) => {
    const { activity, workflow, pageCount } = current(projectId)
    const finished = activity.state === "completed" ? pageCount : undefined
    const count = finished ?? workflow?.progress.completedPages ?? activity.completedPages ?? 0
    const deck = exampleDeck(chinese).slice(0, count)
    return { slides: deck.map((slide, index) => ({ pageNumber: index + 1, picture: previewOf(slide.parts) })) }
  })
  return {
    loadSlidePictures: (projectId) => pictures({ projectId }),
    loadQuickGeneration: (projectId) => load({ projectId }),
    startQuickGeneration: start,
    stopQuickGeneration: stop,
  }
}
