import { randomUUID } from "node:crypto"
import { realpathSync } from "node:fs"
import { join } from "node:path"
import { projectSnapshotSchema, type ProjectSnapshot } from "@vantelo/contracts/project"
import { samePath } from "../files/paths.ts"
import { jsonText, prepareReplacement, type Replacement } from "../files/replaceFile.ts"

/** `project.json`, the copy of the project's record in its own folder. */
export const PROJECT_FILE = "project.json"

/** The file's text, the same for equal records: known fields only, in the record's order. */
export const projectSnapshotText = (snapshot: ProjectSnapshot) => jsonText(projectSnapshotSchema.parse(snapshot))

/** The only writer of `project.json`. It is synchronous, so that a transaction can contain it. */
export const writeProjectSnapshotAt = (projectRoot: string, snapshot: ProjectSnapshot): void => {
  using replacement = prepareProjectSnapshotAt(projectRoot, snapshot)
  replacement.putInPlace()
}

/** Writes the record beside `project.json`, for when it may be needed on a disk that is full by then. */
export const prepareProjectSnapshotAt = (projectRoot: string, snapshot: ProjectSnapshot): Replacement => {
  const text = projectSnapshotText(snapshot)
  const root = realpathSync.native(projectRoot)
  // Only the native function resolves mapped drives and short names, as the caller may have done with one of the paths.
  if (!samePath(root, realpathSync.native(snapshot.projectPath))) {
    throw new Error("Project snapshot path does not match its root")
  }
  return prepareReplacement(join(root, PROJECT_FILE), text, join(root, `.project-${process.pid}-${randomUUID()}.tmp`))
}
