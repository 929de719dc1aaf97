import { mkdir, realpath, rm } from "node:fs/promises"
import { join } from "node:path"
import { copyOwnedTree } from "../../files/copyOwnedTree.ts"
import { isInside, requireAbsolute } from "../../files/paths.ts"

export interface TemplateWorkspace {
  /** The folder that holds the template. */
  readonly workspaceRoot: string
  /** That of a user template's content. */
  readonly contentDigest?: string | undefined
}

/** All that a project needs of a template. A template may lack any of it. */
const owned = ["templates", "images", "icons", "design_spec.md"]

/** Gives a project a copy of its template, which stays as it is when the template changes or goes. */
export const snapshotTemplateWorkspace = async (projectPath: string, workspace: TemplateWorkspace): Promise<void> => {
  requireAbsolute("Template workspace path", workspace.workspaceRoot)
  const [project, template] = await Promise.all([realpath(projectPath), realpath(workspace.workspaceRoot)])
  if (isInside(project, template)) throw new Error("Template source workspace must remain outside the Project")
  const cache = join(project, "templates", "cache")
  if ((await realpath(cache)) !== cache) throw new Error("Template snapshot destination escapes the Project")
  const destination = join(cache, "selected-workspace")
  await mkdir(destination)
  try {
    for (const name of owned) await copyOwnedTree(join(template, name), join(destination, name), true)
  } catch (failure) {
    await rm(destination, { recursive: true, force: true })
    throw failure
  }
}
