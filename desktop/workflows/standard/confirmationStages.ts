import type { ConfirmationRecord } from "@vantelo/contracts/confirmation"
import type { Stage1Recommendations } from "@vantelo/contracts/confirmUiStrategy"
import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import type { ProjectTemplateBinding } from "@vantelo/contracts/projectTemplate"
import { moveProject } from "../../lifecycle/project/moveProject.ts"

/** What the user is asked at which status, and where the answer leads. */

export type Stage = ConfirmationRecord["stage"]

interface StageRow {
  readonly status: ProjectStatus
  /** How the confirmation server calls it. */
  readonly recommendation: "stage1" | "stage2"
  readonly way: readonly ProjectStatus[]
}

export const stages: Readonly<Record<Stage, StageRow>> = {
  stage1: {
    status: "WAITING_STRATEGY_CONFIRMATION",
    recommendation: "stage1",
    way: ["WAITING_TEMPLATE_CONFIRMATION", "WAITING_SOLUTION_CONFIRMATION"],
  },
  final: { status: "WAITING_SOLUTION_CONFIRMATION", recommendation: "stage2", way: ["PREPARING_RESOURCES"] },
}

export const stageOf = ({ status }: Pick<ProjectSnapshot, "status">): Stage | undefined =>
  (["stage1", "final"] as const).find((stage) => stages[stage].status === status)

export const advanceProject = (project: ProjectSnapshot, stage: Stage, at: string, id: () => string) =>
  moveProject(project, stages[stage].way, { at, id, trigger: "user-confirmation" })

/** The choice that a project makes by itself which was created with a template. */
export const boundTemplateSelectionKeys = (
  { template_options: { library, explicit } }: Pick<Stage1Recommendations, "template_options">,
  binding: ProjectTemplateBinding,
): readonly string[] => {
  if (binding.source === "system") {
    const offered = [...library.brand, ...library.style, ...library.layout, ...library.deck, ...explicit]
    if (offered.some(({ key }) => key === binding.key)) return [binding.key]
    throw new Error("Project-bound template is missing from the runtime recommendation")
  }
  const [own, ...others] = explicit.filter(({ kind }) => kind === binding.kind)
  if (own && others.length === 0) return [own.key]
  throw new Error("Project-bound User Template is missing from the runtime recommendation")
}
