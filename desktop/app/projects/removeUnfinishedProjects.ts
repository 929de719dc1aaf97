import { readdir, rm } from "node:fs/promises"
import { join, relative, sep } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"

export interface UnfinishedProjects {
  readonly projectsRoot: string
  /** Finds deleted projects too. */
  readonly get: (projectId: string) => Promise<ProjectSnapshot | undefined>
  readonly onError: (error: unknown) => void
}

/** All that the creation of a project writes. Any other file may be somebody's work. */
const byCreation = /^(?:project\.json|\.project-[^/]*\.tmp|templates\/cache\/.*)$/

/**
 * An application that dies while it creates a project leaves a folder that no list shows. To be called before projects
 * are created: one that is under way looks the same.
 */
export const removeUnfinishedProjects = async ({ projectsRoot, get, onError }: UnfinishedProjects): Promise<void> => {
  for (const entry of await readdir(projectsRoot, { withFileTypes: true }).catch(() => [])) {
    const folder = join(projectsRoot, entry.name)
    try {
      if (!entry.isDirectory() || (await get(entry.name)) || !(await isUntouched(folder))) continue
      await rm(folder, { recursive: true, force: true })
    } catch (error) {
      // Whatever can't be read stays.
      onError(error)
    }
  }
}

const isUntouched = async (folder: string) => {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => !entry.isDirectory())
  return files.every(({ parentPath, name }) =>
    byCreation.test(relative(folder, join(parentPath, name)).replaceAll(sep, "/")),
  )
}
