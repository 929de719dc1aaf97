/**
 * A process that saves projects in turn: `writer.ts <database> <number of writes> <moment of death> <project id>...`
 * It tells when it begins. The moment is the step of a dual write in which it kills itself, or "none".
 */
import { setTimeout } from "node:timers/promises"
import { dualWrite, dualWriteRules, type DualWriteStep } from "../dualWrite.ts"
import { openProductDatabase } from "../openProductDatabase.ts"
import { findProject } from "../SqliteProjectRepository.ts"
import { nextState, statusEvent } from "./temporaryStorage.ts"

const [databasePath = "", count = "0", moment = "none", ...projectIds] = process.argv.slice(2)
const database = openProductDatabase(databasePath)

const die: DualWriteStep = () => {
  process.kill(process.pid, "SIGKILL")
}

const saveNextState = async (projectId: string) => {
  const previousProject = findProject(database, projectId)
  if (!previousProject) throw new Error(`There is no project ${projectId}`)
  const project = nextState(previousProject, { name: `Revision ${previousProject.statusRevision + 1}` })
  const events = [statusEvent(project)]
  await dualWrite(database, dualWriteRules.recovery, { previousProject, project, events, [moment]: die })
}

/** Another writer may have been faster between our reading and our writing. */
const saveStubbornly = (projectId: string): Promise<void> =>
  saveNextState(projectId).catch((failure: Error) => {
    if (failure.message !== dualWriteRules.recovery.conflict) throw failure
    return saveStubbornly(projectId)
  })

process.stdout.write("writing\n")
for (let write = 0; write < Number(count); write++) {
  await saveStubbornly(projectIds[write % projectIds.length] ?? "")
  // Who never pauses keeps the lock from the others.
  await setTimeout(2)
}
database.close()
