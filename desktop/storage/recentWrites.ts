import { existsSync, rmSync } from "node:fs"
import { dirname, join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { abandonedIn } from "../files/abandonedFiles.ts"
import { flushFolder } from "../files/flushFolder.ts"
import { onceReleased } from "../files/onceReleased.ts"
import { readIfThere } from "../files/readIfThere.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { PROJECT_FILE, projectSnapshotText, writeProjectSnapshotAt } from "./projectSnapshotFile.ts"
import { replaceFile } from "../files/replaceFile.ts"
import { findProject } from "./SqliteProjectRepository.ts"
import { transaction } from "./transaction.ts"

/**
 * The projects written last, listed in a file beside the database.
 *
 * A process that dies between the replacement of `project.json` and the commit of the row leaves the two apart, and so
 * can a power failure. The next start repairs this for the listed projects, so that its cost doesn't grow with the
 * number of all projects. The list is only touched while its process may write to the database: one at a time.
 */
const LISTED = 16

/** Called before `project.json` is replaced. Most writes concern a project near the top and change nothing here. */
export const noteWrite = (database: ProductDatabase, projectId: string): void => {
  const path = listPath(database)
  if (!path) return
  const listed = readList(path)
  if (listed.slice(0, LISTED / 2).includes(projectId)) return
  const others = listed.filter((id) => id !== projectId)
  removeLeftover(path)
  replaceFile(path, [projectId, ...others].slice(0, LISTED).join("\n"), leftoverOf(path))
  flushFolder(dirname(path))
}

/**
 * Makes `project.json` equal to the row again, and removes what interrupted writes have left beside it. Whatever gets in
 * the way, such as a missing folder or another process that doesn't stop writing, the user must still get to the projects.
 */
export const settleRecentWrites = (database: ProductDatabase): void => {
  const path = listPath(database)
  if (path) attempt(() => settleList(database, path))
}

const attempt = (repair: () => void) => {
  try {
    repair()
  } catch {
    // The next opening tries again.
  }
}

const settleList = (database: ProductDatabase, path: string) => {
  const unsettled = readList(path).filter((projectId) => !isSettled(database, projectId))
  if (unsettled.length === 0 && !existsSync(leftoverOf(path))) return
  transaction(database, () => {
    for (const projectId of unsettled) attempt(() => settle(database, projectId))
    removeLeftover(path)
  })
}

/** Without the lock this can only be wrong about a project that another process is just writing. */
const isSettled = (database: ProductDatabase, projectId: string) => {
  try {
    const project = findProject(database, projectId)
    return !project || (abandonedFiles(project).length === 0 && isFileCurrent(project))
  } catch {
    return false
  }
}

const settle = (database: ProductDatabase, projectId: string) => {
  const project = findProject(database, projectId)
  if (!project) return
  if (!isFileCurrent(project)) writeProjectSnapshotAt(project.projectPath, project)
  for (const path of abandonedFiles(project)) remove(path)
}

const isFileCurrent = (project: ProjectSnapshot) =>
  readIfThere(join(project.projectPath, PROJECT_FILE)) === projectSnapshotText(project)

/** A database in memory has no file, and no list. */
const listPath = (database: ProductDatabase) => {
  const file = database.prepare("SELECT file FROM pragma_database_list WHERE name = 'main'").get()?.["file"]
  return file ? join(dirname(String(file)), "recent-writes.txt") : undefined
}

/** One id to a line. */
const readList = (path: string): readonly string[] => readIfThere(path)?.split("\n").filter(Boolean) ?? []

const leftoverOf = (path: string) => `${path}.tmp`
const removeLeftover = (path: string) => remove(leftoverOf(path))
const remove = (path: string) => onceReleased(() => rmSync(path, { force: true }))

/** Where processes write documents beside those that they replace. */
const written = ["", "analysis", "confirm_ui"]

const abandonedFiles = ({ projectPath }: ProjectSnapshot) =>
  written.flatMap((folder) => abandonedIn(join(projectPath, folder)))
