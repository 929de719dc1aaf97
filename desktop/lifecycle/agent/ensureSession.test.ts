import { expect, it } from "vitest"
import { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { findProject } from "../../storage/SqliteProjectRepository.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { withSession } from "./ensureSession.ts"

it("a project gets a new session when the engine has lost the old one, and stays with it", async () => {
  using storage = temporaryStorage()
  const { id } = await storage.addProject({ sessionId: "ses_lost" })
  const known: string[] = []
  const sessions = {
    validate: async ({ sessionId }: { readonly sessionId: string }) => known.includes(sessionId),
    create: async () => ({ id: `ses_${known.push("ses_1")}` }),
  }
  const recovery = new LocalProjectRecoveryPersistence(storage.database)
  const project = () => findProject(storage.database, id)!
  expect((await withSession({ sessions, recovery }, project())).sessionId).toBe("ses_1")
  expect(project().sessionId).toBe("ses_1")
  expect(await withSession({ sessions, recovery }, project())).toEqual(project())
  expect(known).toHaveLength(1)
})
