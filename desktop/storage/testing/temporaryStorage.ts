/*
 * Gives tests a user-data folder of their own with a real database and file store in it, and the
 * helpers to save and inspect projects there. A test adds a project, derives the following record
 * with `nextState` and the event that goes with it from `statusEvent`, and saves both. Disposing
 * of the storage ends the connection and the folder together.
 */
import { randomUUID } from "node:crypto"
import { readdirSync, readFileSync, statfsSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { ProjectEvent, ProjectSnapshot } from "@vantelo/contracts/project"
import { exampleProject } from "@vantelo/contracts/testing/exampleProject"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { LocalProjectFileStore } from "../LocalProjectFileStore.ts"
import { openProductDatabase } from "../openProductDatabase.ts"
import { saveProject } from "../SqliteProjectRepository.ts"

/** Linux's folder in memory if it has room, since storage waits for the disk with every save. */
const fastFolder = () => {
  // Free blocks times block size must exceed 2 ** 30 bytes: 300,000 blocks of 4096 bytes are
  // 1,228,800,000 and enough, 200,000 are 819,200,000 and not. Where the folder doesn't exist,
  // `statfsSync` throws and the system's temporary folder is used.
  try {
    const { bavail, bsize } = statfsSync("/dev/shm")
    return bavail * bsize > 2 ** 30 ? "/dev/shm" : tmpdir()
  } catch {
    return tmpdir()
  }
}

/** A user-data folder with an open database: `using storage = temporaryStorage()`. */
export const temporaryStorage = (folder = temporaryFolder({}, fastFolder())) => {
  const databasePath = join(folder.path, "database", "vantelo.db")
  const projectsRoot = join(folder.path, "projects")
  const database = openProductDatabase(databasePath)
  const files = new LocalProjectFileStore(projectsRoot)
  return {
    path: folder.path,
    databasePath,
    projectsRoot,
    database,
    files,
    /** A project with its folder and its row. */
    addProject: async (fields: Partial<ProjectSnapshot> = {}): Promise<ProjectSnapshot> => {
      // Settled before the record is built, because the folder's path contains it.
      const id = fields.id ?? randomUUID()
      const project = { ...exampleProject, id, projectPath: join(projectsRoot, id), ...fields }
      await files.createProject(project)
      saveProject(database, project)
      return project
    },
    [Symbol.dispose]: () => {
      // The connection goes first, since Windows refuses to delete a file that is still open.
      database.close()
      folder[Symbol.dispose]()
    },
  }
}

/**
 * Returns the raw text, so a comparison also notices changes that parsing would hide. It throws if
 * the file is missing.
 */
export const projectFileText = ({ projectPath }: ProjectSnapshot) =>
  readFileSync(join(projectPath, "project.json"), "utf8")

/** What interrupted writes have left in the folder and below. */
export const temporaryFiles = (folder: string) =>
  readdirSync(folder, { encoding: "utf8", recursive: true }).filter((name) => name.endsWith(".tmp"))

/** The record one revision later. */
export const nextState = (project: ProjectSnapshot, fields: Partial<ProjectSnapshot> = {}): ProjectSnapshot => ({
  ...project,
  statusRevision: project.statusRevision + 1,
  updatedAt: new Date(Date.parse(project.updatedAt) + 1000).toISOString(),
  ...fields,
})

/**
 * Revision and time are read from the project, so pass the new state and not the previous one:
 * after a step from revision 4 to 5 the payload says 5. Without a session the key `sessionId` is
 * absent, not undefined.
 */
export const statusEvent = (project: ProjectSnapshot, fields: Partial<ProjectEvent> = {}): ProjectEvent => ({
  id: randomUUID(),
  projectId: project.id,
  ...(project.sessionId && { sessionId: project.sessionId }),
  eventType: "project.status.changed",
  stage: project.status,
  status: "completed",
  payload: { revision: project.statusRevision },
  createdAt: project.updatedAt,
  ...fields,
})
