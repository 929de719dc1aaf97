/*
 * Tests how confirmations are opened and answered, against a temporary storage with a real
 * database and project folder. The helpers build a pending question from a project, then a
 * matching answer together with the project's next state and its two events. Each case changes one
 * thing in this valid set and expects a particular message, so the tests also fix which check
 * reports which mistake.
 */
import { randomUUID } from "node:crypto"
import type { ConfirmationRecord } from "@vantelo/contracts/confirmation"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import {
  finalPayload,
  stage1Payload,
  stage1Recommendations,
  stage2Recommendations,
} from "@vantelo/contracts/testing/confirmUiDocuments"
import { someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { LocalStandardConfirmationPersistence } from "./LocalStandardConfirmationPersistence.ts"
import { nextState, statusEvent, temporaryStorage } from "../testing/temporaryStorage.ts"

const documents = {
  stage1: { stage: "stage1", recommendation: stage1Recommendations },
  final: { stage: "final", recommendation: stage2Recommendations },
} as const

/**
 * The revision comes from the project that is passed in. Passing nextState(project) therefore
 * gives a question that does not fit the stored project.
 */
const pendingOf = (
  { id, statusRevision }: ProjectSnapshot,
  stage: ConfirmationRecord["stage"],
): ConfirmationRecord => ({
  id: randomUUID(),
  projectId: id,
  projectRevision: statusRevision,
  createdAt: someTime,
  status: "PENDING",
  ...documents[stage],
})

/**
 * Branches on the stage because each stage has its own type of user result.
 */
const confirmed = (pending: ConfirmationRecord): ConfirmationRecord => {
  const answer = { status: "CONFIRMED", confirmedAt: someTime } as const
  return pending.stage === "stage1"
    ? { ...pending, ...answer, userResult: stage1Payload }
    : { ...pending, ...answer, userResult: finalPayload }
}

/**
 * The project moves on to its next state while the confirmation keeps the revision at which the
 * question was asked, as saveConfirmed requires.
 */
const answer = (previousProject: ProjectSnapshot, pending: ConfirmationRecord) => {
  const project = nextState(previousProject)
  const events = [statusEvent(project, { eventType: "confirmation.completed" }), statusEvent(project)]
  return { previousProject, project, confirmation: confirmed(pending), events }
}

describe("a confirmation", () => {
  it.each(["stage1", "final"] as const)("of the stage %s is opened once and answered once", async (stage) => {
    using storage = temporaryStorage()
    const store = new LocalStandardConfirmationPersistence(storage.database)
    const project = await storage.addProject({ sessionId: "ses_1" })
    const pending = pendingOf(project, stage)
    await store.savePending(pending, statusEvent(project))
    expect(await store.findPending(project.id, stage, project.statusRevision)).toEqual(pending)
    // The revision must match exactly; a question is not found from the next one.
    expect(await store.findPending(project.id, stage, project.statusRevision + 1)).toBeUndefined()
    expect(await store.findConfirmed(project.id, stage)).toBeUndefined()
    const change = answer(project, pending)
    await store.saveConfirmed(change)
    expect(await store.findPending(project.id, stage, project.statusRevision)).toBeUndefined()
    expect(await store.findConfirmed(project.id, stage)).toEqual(change.confirmation)

    // The project has already moved on, so the same change now starts from an outdated
    // previousProject.
    await expect(store.saveConfirmed(change)).rejects.toThrow("Project changed during confirmation")
    // Somebody set the project back, but the answer has been given.
    await storage.files.writeProjectSnapshot(project)
    // Both the file and the row go back, so that the save gets past the comparison of project
    // states and fails at the confirmation itself, which is no longer pending.
    storage.database.prepare("UPDATE projects SET status_revision = 0, updated_at = ?").run(project.updatedAt)
    const repeated = store.saveConfirmed(answer(project, pending))
    await expect(repeated).rejects.toThrow("Pending Confirmation changed or was already consumed")
  })

  it("is opened only for the project's current revision and session", async () => {
    using storage = temporaryStorage()
    const store = new LocalStandardConfirmationPersistence(storage.database)
    const project = await storage.addProject({ sessionId: "ses_1" })
    const pending = pendingOf(project, "stage1")
    const event = statusEvent(project)
    await expect(store.savePending(confirmed(pending), event)).rejects.toThrow(
      "Only pending Confirmation records can be created",
    )
    // The first record has the wrong revision. The second names a project that does not exist,
    // which gives the same message because a missing project has no matching revision.
    for (const record of [pendingOf(nextState(project), "stage1"), { ...pending, projectId: "another" }]) {
      await expect(store.savePending(record, event)).rejects.toThrow("Project revision does not match Confirmation")
    }
    // The question is valid in both rounds; only the event names another project or another
    // session.
    for (const fields of [{ projectId: "another" }, { sessionId: "ses_2" }]) {
      await expect(store.savePending(pending, { ...event, ...fields })).rejects.toThrow(
        "Confirmation event belongs to another Project or Session",
      )
    }
    // None of the refused calls may leave a row behind.
    expect(storage.database.prepare("SELECT * FROM confirmations").all()).toEqual([])
  })

  it("is answered only with an answer to the project's last question", async () => {
    using storage = temporaryStorage()
    const store = new LocalStandardConfirmationPersistence(storage.database)
    const project = await storage.addProject()
    const pending = pendingOf(project, "stage1")
    const change = answer(project, pending)
    const { confirmation, events } = change
    // Each entry replaces one field of a valid change and names the message expected for it. The
    // last one drops the first event, leaving one where two are required.
    const wrong = [
      ["Confirmation must be confirmed", { confirmation: pending }],
      ["Confirmation changed the Project identity", { confirmation: { ...confirmation, projectId: "another" } }],
      ["Confirmation revision is stale", { confirmation: { ...confirmation, projectRevision: 4 } }],
      ["Confirmation events belong to another Project or Session", { events: events.slice(1) }],
    ] as const
    for (const [failure, fields] of wrong) {
      await expect(store.saveConfirmed({ ...change, ...fields })).rejects.toThrow(failure)
    }
  })
})
