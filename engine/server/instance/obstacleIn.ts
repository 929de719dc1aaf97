import { opendirSync } from "node:fs"
import type { InvalidRequestError } from "../answer/apiErrors.ts"
import { forbiddenDirectory, notDirectory } from "./requestLocation.ts"

/** An engine can run out of files to open. */
const notItsFault = ["EMFILE", "ENFILE"]

export interface Conditions {
  /** The directory needn't be there any more. */
  readonly mayBeGone?: boolean
}

/** Why nobody can work in a directory, if nobody can. */
export const obstacleIn = (
  directory: string,
  { mayBeGone = false }: Conditions = {},
): InvalidRequestError | undefined => {
  try {
    opendirSync(directory).closeSync()
    return undefined
  } catch (error) {
    const { code = "" } = error as NodeJS.ErrnoException
    if (notItsFault.includes(code) || (mayBeGone && code === "ENOENT")) return undefined
    return ["EACCES", "EPERM"].includes(code) ? forbiddenDirectory : notDirectory
  }
}
