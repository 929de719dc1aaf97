import { lstat, realpath } from "node:fs/promises"
import { basename, dirname, extname, join } from "node:path"
import { canonicalProjectFolder, isInside, requireAbsolute, samePath } from "../../files/paths.ts"
import { WORKSPACE_NAME, workspacePaths } from "./workspacePaths.ts"

/** The files and folders of a round trip. Each function gives a path to hand over, or refuses it: no link leads anywhere. */

const SOURCE_PATH = /^sources\/originals\/(?!\.{1,2}$)[^/\\\0]+\.pptx$/i

export const requireProjectDirectory = async (root: string, relativePath: string): Promise<string> => {
  const path = join(root, relativePath)
  // Unlike `stat`, this takes no link for a folder.
  if (!(await lstat(path)).isDirectory()) throw new Error("Native edit Project directory is invalid")
  const folder = await realpath(path)
  if (!isInside(await realpath(root), folder)) throw new Error("Native edit Project directory escapes its root")
  return folder
}

export const requireDirectFile = async (parent: string, name: string, extension: string): Promise<string> => {
  const path = join(parent, name)
  if (!(await lstat(path)).isFile() || extname(path).toLowerCase() !== extension) {
    throw new Error("Native edit artifact is invalid")
  }
  const file = await realpath(path)
  if (!samePath(dirname(file), await realpath(parent))) throw new Error("Native edit artifact escapes its directory")
  return file
}

/** The project's folder and its deck. */
export const requireInputPaths = async (projectPath: string, sourceRelativePath: string) => {
  requireAbsolute("Project path", projectPath)
  if (!SOURCE_PATH.test(sourceRelativePath)) throw new Error("Native design source must be a Project PPTX")
  const project = await canonicalProjectFolder(projectPath)
  const originals = await requireProjectDirectory(project, "sources/originals")
  const path = join(project, sourceRelativePath)
  const isRealFile = (await lstat(path)).isFile()
  const source = await realpath(path)
  if (!isRealFile || !samePath(dirname(source), originals)) {
    throw new Error("Native design source must be a real Project PPTX")
  }
  return { project, source }
}

/** Fails unless everything is there that a conversion leaves. */
export const requirePreparedWorkspace = async (workspace: string): Promise<void> => {
  if (!(await lstat(workspace)).isDirectory()) throw new Error("Native edit workspace is invalid")
  const file = (path: string) => requireDirectFile(join(workspace, dirname(path)), basename(path), extname(path))
  await Promise.all([
    file(workspacePaths.source),
    file(workspacePaths.structure),
    file(workspacePaths.manifest),
    requireProjectDirectory(workspace, workspacePaths.exports),
    requireProjectDirectory(workspace, workspacePaths.validation),
  ])
}

export const requireWorkspace = async (projectPath: string): Promise<string> => {
  const project = await canonicalProjectFolder(projectPath)
  const path = join(project, WORKSPACE_NAME)
  await requirePreparedWorkspace(path)
  const workspace = await realpath(path)
  if (!samePath(dirname(workspace), project)) throw new Error("Native edit workspace escapes its Project")
  return workspace
}
