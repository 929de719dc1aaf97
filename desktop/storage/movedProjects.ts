import { lstatSync } from "node:fs"
import { dirname, join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { samePath } from "../files/paths.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { writeProjectSnapshotAt } from "./projectSnapshotFile.ts"
import { noteWrite } from "./recentWrites.ts"
import { findProject, saveProject } from "./SqliteProjectRepository.ts"
import { transaction } from "./transaction.ts"

/**
 * Rows name their project's folder with its whole path. When somebody has moved or copied the user's data, these paths
 * lead nowhere, or to the original: each project whose folder lies where its id belongs, beside this database, is at home
 * there.
 */
export const bringMovedProjectsHome = (database: ProductDatabase, databasePath: string): void => {
  const projectsRoot = join(dirname(dirname(databasePath)), "projects")
  const rows = database.prepare("SELECT id, project_path FROM projects").all()
  for (const row of rows) {
    const id = String(row["id"])
    const home = join(projectsRoot, id)
    if (!samePath(String(row["project_path"]), home) && isFolder(home)) settleIn(database, id, home)
  }
}

const isFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false

const settleIn = (database: ProductDatabase, id: string, home: string) =>
  transaction(database, () => {
    const project = findProject(database, id)
    if (!project) return
    const moved: ProjectSnapshot = { ...project, projectPath: home }
    try {
      writeProjectSnapshotAt(home, moved)
    } catch {
      // Its user must still get to all projects. The next openings try to write it again.
      noteWrite(database, id)
    }
    // The row comes last: should this process die before it, the next opening begins again.
    saveProject(database, moved)
  })
