import { readdirSync } from "node:fs"
import { join } from "node:path"

/** The name of a temporary file tells which process writes it: `.project-4711-<uuid>.tmp`. */
const temporaryName = /[.-](\d+)-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/

/** Temporary files of the folder whose writer has ended. */
export const abandonedIn = (folder: string): readonly string[] =>
  namesIn(folder)
    .filter((name) => {
      const writer = temporaryName.exec(name)?.[1]
      return writer && !isAnotherLivingProcess(Number(writer))
    })
    .map((name) => join(folder, name))

const namesIn = (folder: string) => {
  try {
    return readdirSync(folder)
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return []
    throw failure
  }
}

/** Whether a process other than this one has the id. */
export const isAnotherLivingProcess = (id: number): boolean => {
  if (id === process.pid) return false
  try {
    process.kill(id, 0)
    return true
  } catch (failure) {
    return (failure as NodeJS.ErrnoException).code !== "ESRCH"
  }
}
