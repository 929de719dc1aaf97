import { constants } from "node:fs"
import { copyFile, lstat, mkdir, readdir, realpath, rm } from "node:fs/promises"
import { dirname, join } from "node:path"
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

/** Copies files and folders, and refuses whatever could lead elsewhere. */
export const copyOwnedTree = async (source: string, destination: string, optional = false): Promise<void> => {
  const entry = await lstat(source).catch((failure: NodeJS.ErrnoException) => {
    if (optional && failure.code === "ENOENT") return undefined
    throw failure
  })
  if (!entry) return
  if (entry.isSymbolicLink()) throw new Error("Template workspace cannot contain symbolic links")
  if (entry.isFile()) return copyNewFile(source, destination)
  if (!entry.isDirectory()) throw new Error("Template workspace contains an unsupported entry")
  await mkdir(destination)
  for (const name of await readdir(source)) await copyOwnedTree(join(source, name), join(destination, name))
}

const copyNewFile = async (source: string, destination: string) => {
  await mkdir(dirname(destination), { recursive: true })
  await copyFile(source, destination, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
}
