import { readdir, rm } from "node:fs/promises"
import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { workEvent } from "../../lifecycle/project/projectEvents.ts"
import type { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"

/**
 * A document that was being read when the application ended, or when the disk was too full to store what became of it, is
 * one that nobody has read. To be called while nobody reads.
 */
export const releaseInterruptedSources = async (
  persistence: Pick<LocalStandardSourcePersistence, "list" | "saveAnalysis">,
  project: ProjectSnapshot,
): Promise<void> => {
  const interrupted = (await persistence.list(project.id)).filter(({ status }) => status === "PARSING")
  for (const previousSource of interrupted) {
    const updatedAt = new Date().toISOString()
    const document = { sourceId: previousSource.id, kind: previousSource.kind }
    const outcome = { status: "failed", createdAt: updatedAt }
    const event = workEvent(project, "source.parsing.interrupted", document, outcome)
    const source = { ...previousSource, status: "IMPORTED", updatedAt } as const
    await persistence.saveAnalysis({ previousProject: project, project, previousSource, source, events: [event] })
  }
  if (interrupted.length > 0) await removeCopies(join(project.projectPath, "analysis", "sources"))
}

/** Each converter works on a copy of its own. */
const removeCopies = async (folder: string) => {
  const names = await readdir(folder).catch(() => [])
  const copies = names.filter((name) => name.startsWith(".input-"))
  await Promise.all(copies.map((name) => rm(join(folder, name), { force: true })))
}
