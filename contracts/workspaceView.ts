import * as z from "zod"
import type { WorkflowType } from "./project.ts"

export const VANTELO_PROJECT_WORKSPACE_VALUES = [
  "standard-workflow",
  "quick-generate",
  "native-fill",
  "beautify",
  "calibration",
] as const

/** The page of a project that the user has open. */
export type VanteloProjectWorkspaceView = z.infer<typeof vanteloProjectWorkspaceViewSchema>
export const vanteloProjectWorkspaceViewSchema = z.enum(VANTELO_PROJECT_WORKSPACE_VALUES)

const fittingWorkflows: Record<VanteloProjectWorkspaceView, readonly WorkflowType[]> = {
  "standard-workflow": ["generate-pptx"],
  "quick-generate": ["quick-generate"],
  "native-fill": ["fill-native-pptx"],
  beautify: ["beautify-pptx"],
  calibration: ["generate-pptx", "quick-generate", "beautify-pptx"],
}

/** Whether projects of this type have such a page. */
export const isVanteloWorkspaceAvailable = (workflowType: WorkflowType, workspace: VanteloProjectWorkspaceView) =>
  fittingWorkflows[workspace].includes(workflowType)
