import { readFile, realpath } from "node:fs/promises"
import { isAbsolute, join } from "node:path"
import { templateSelectionReceiptSchema, type TemplateSelectionReceipt } from "@vantelo/contracts/confirmUiStrategy"
import { projectSnapshotSchema } from "@vantelo/contracts/project"
import type { ProjectTemplateBinding } from "@vantelo/contracts/projectTemplate"
import { readIfThere } from "../../files/readIfThere.ts"
import { PROJECT_FILE } from "../../storage/projectSnapshotFile.ts"
import { resolveProjectTemplateWorkspace } from "./resolveProjectTemplateWorkspace.ts"

export type TemplateSelection = TemplateSelectionReceipt["selections"][number]

export interface ProjectTemplateSelection {
  readonly selections: readonly TemplateSelection[]
  /** The workspaces outside of the skill pack from which templates may come, without links. */
  readonly explicitRoots: readonly string[]
  /** What the project was bound to at its creation, if that decides. */
  readonly binding?: ProjectTemplateBinding | undefined
}

/** The templates of a project: those that its user has confirmed, or else the one that it was created with. */
export const projectTemplateSelection = async (project: string): Promise<ProjectTemplateSelection> => {
  const receipt = readIfThere(join(project, "confirm_ui", "template_selection.json"))
  if (receipt === undefined) return directProjectSelection(project)
  const { selections } = templateSelectionReceiptSchema.parse(JSON.parse(receipt))
  return { selections, explicitRoots: selections.length === 0 ? [] : await authorizedExplicitRoots(project) }
}

const directProjectSelection = async (project: string): Promise<ProjectTemplateSelection> => {
  const { template } = projectSnapshotSchema.parse(await readJson(join(project, PROJECT_FILE)))
  if (!template) return { selections: [], explicitRoots: [] }
  const workspace = await resolveProjectTemplateWorkspace({ template, projectPath: project })
  return {
    selections: [{ source: "explicit", kind: template.kind, workspace_root: workspace }],
    explicitRoots: [workspace],
    binding: template,
  }
}

const authorizedExplicitRoots = async (project: string): Promise<readonly string[]> => {
  const options = (await readJson(join(project, "confirm_ui", "template_options.json"))) as {
    readonly explicit_workspace_roots?: unknown
  } | null
  const offered = options?.explicit_workspace_roots
  const roots = Array.isArray(offered) ? offered.map(requireExplicitRoot) : []
  // The user may have deleted a template that was offered and not chosen.
  const canonical = await Promise.all(roots.map((root) => realpath(root).catch(() => undefined)))
  return canonical.filter((root) => root !== undefined)
}

const requireExplicitRoot = (root: unknown): string => {
  if (typeof root === "string" && isAbsolute(root)) return root
  throw new Error("Template options contain an invalid explicit root")
}

const readJson = async (path: string): Promise<unknown> => JSON.parse(await readFile(path, "utf8"))
