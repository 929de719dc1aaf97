/*
 * Times two storage operations and sets each against a yardstick of bare disk work done in the
 * same run. Both measurements fill a disposable storage, let `medianTime` run the operation and
 * its bare counterpart, and return the two figures as cost and yardstick. The exported list pairs
 * each measurement with its description.
 */
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { exampleProject } from "@vantelo/contracts/testing/exampleProject"
import { medianTime, type Benchmark } from "../../bench/Benchmark.ts"
import { dualWrite, dualWriteRules } from "./dualWrite.ts"
import { openProductDatabase } from "./openProductDatabase.ts"
import { projectSnapshotText } from "./projectSnapshotFile.ts"
import { replaceFile } from "../files/replaceFile.ts"
import { listProjects, saveProject } from "./SqliteProjectRepository.ts"
import { temporaryFolder } from "../testing/temporaryFolder.ts"
import { nextState, statusEvent, temporaryStorage } from "./testing/temporaryStorage.ts"
import { transaction } from "./transaction.ts"

const saveOneProject = async () => {
  // The folder is passed in because the default of `temporaryStorage` may lie in memory, where
  // waiting for the disk would not show.
  using storage = temporaryStorage(temporaryFolder())
  let project = await storage.addProject()
  const save = () => {
    // Every save continues from the one before it, so `project` has to move on before the write:
    // the old state goes along as `previousProject`, and the new one is a revision higher.
    const previousProject = project
    project = nextState(project)
    const events = [statusEvent(project)]
    return dualWrite(storage.database, dualWriteRules.recovery, { previousProject, project, events })
  }
  // Taken once, before the first save, so the yardstick writes the same text in all its runs.
  const text = projectSnapshotText(project)
  storage.database.exec("CREATE TABLE bare (project TEXT)")
  const insert = storage.database.prepare("INSERT INTO bare VALUES (?)")
  const saveBare = () => {
    replaceFile(join(storage.path, "bare.json"), text)
    insert.run(text)
  }
  // In turns, since the disk's speed changes with what others do.
  const times = { cost: 0, yardstick: 0 }
  for (let round = 0; round < 10; round++) {
    times.yardstick += await medianTime(20, saveBare)
    times.cost += await medianTime(20, save)
  }
  // Ten rounds each added one median of 20 runs, so these are means of ten medians.
  return { cost: times.cost / 10, yardstick: times.yardstick / 10 }
}

const openManyProjects = async () => {
  using storage = temporaryStorage(temporaryFolder())
  transaction(storage.database, () => {
    for (let count = 0; count < 10_000; count++) {
      // A minute apart, so no two rows tie in the order: project-0 gets 1970-01-01T00:00:00.000Z
      // and project-1 gets 00:01:00.
      const updatedAt = new Date(count * 60_000).toISOString()
      saveProject(storage.database, { ...exampleProject, id: `project-${count}`, updatedAt })
    }
  })
  const openAndList = () => {
    // Opening and closing belong to the measured time, and each run starts with a new connection.
    const database = openProductDatabase(storage.databasePath)
    listProjects(database)
    database.close()
  }
  const openAndReadBare = () => {
    const file = new DatabaseSync(storage.databasePath)
    file.prepare("PRAGMA quick_check").all()
    file.prepare("SELECT * FROM projects ORDER BY updated_at DESC").all()
    file.close()
  }
  return { cost: await medianTime(9, openAndList), yardstick: await medianTime(9, openAndReadBare) }
}

export const benchmarks: Benchmark[] = [
  {
    name: "saving a project's state in its folder and the database",
    yardstick: "replacing a file of that size and inserting a row",
    limit: 3,
    measure: saveOneProject,
  },
  {
    name: "opening a database with 10,000 projects and listing them, newest first",
    yardstick: "SQLite's quick check and reading the rows as they are",
    measure: openManyProjects,
  },
]
