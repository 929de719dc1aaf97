/*
 * Stores the questions put to the user and their answers in the confirmations table. A question is
 * opened by savePending at the project's current revision, without changing the project.
 * saveConfirmed later turns that same row into an answer while dualWrite carries the project to
 * its next state. The row's status guards the step from one to the other, so a question can be
 * answered once. Input is parsed and compared before anything is written.
 */
import { confirmationRecordSchema, type ConfirmationRecord } from "@vantelo/contracts/confirmation"
import { projectEventSchema, type ProjectEvent, type ProjectSnapshot } from "@vantelo/contracts/project"
import { dualWrite, dualWriteRules } from "../dualWrite.ts"
import { loadProject } from "../loadProject.ts"
import { DatabaseStore } from "../DatabaseStore.ts"
import type { ProductDatabase } from "../ProductDatabase.ts"
import { isEventOf, isEventOfSession, isSameProject } from "../projectIdentity.ts"
import { hasOwnEvents, parseStateChange, type ProjectStateChange } from "../ProjectStateChange.ts"
import { recordTable } from "../recordTable.ts"
import { requireRelations, type Relations } from "../requireRelations.ts"
import { appendProjectEvent } from "../SqliteProjectEventRepository.ts"
import { findProject } from "../SqliteProjectRepository.ts"
import { transaction } from "../transaction.ts"

type Stage = ConfirmationRecord["stage"]
/** An answered question of the stage. */
export type Confirmed<Asked extends Stage = Stage> = Extract<ConfirmationRecord, { status: "CONFIRMED"; stage: Asked }>
type Pending<Asked extends Stage> = Extract<ConfirmationRecord, { status: "PENDING"; stage: Asked }>

export interface ConfirmationChange extends ProjectStateChange {
  readonly confirmation: ConfirmationRecord
}

/**
 * Pairs each column with a key of the record; those marked json hold serialised values.
 * confirmPending writes three of these columns by its own SQL, so a change here has to be made
 * there too.
 */
const confirmationTable = recordTable("confirmations", confirmationRecordSchema, {
  id: "id",
  project_id: "projectId",
  type: "stage",
  revision: "projectRevision",
  status: "status",
  recommendation_json: ["recommendation", "json"],
  user_result_json: ["userResult", "json"],
  created_at: "createdAt",
  confirmed_at: "confirmedAt",
})

/** What the user was asked about a deck's strategy and design, and what the answers were. */
export class LocalStandardConfirmationPersistence extends DatabaseStore {
  async loadProject(projectId: string): Promise<ProjectSnapshot | undefined> {
    return loadProject(this.database, projectId)
  }

  /** The newest question of the stage that is open at exactly this revision. */
  async findPending<Asked extends Stage>(
    projectId: string,
    stage: Asked,
    projectRevision: number,
  ): Promise<Pending<Asked> | undefined> {
    // An open question from an earlier revision is left out, even if it was never answered.
    const row = this.database
      .prepare(
        `SELECT * FROM confirmations WHERE project_id = ? AND type = ? AND revision = ? AND status = 'PENDING'
         ORDER BY created_at DESC LIMIT 1`,
      )
      .get(projectId, stage, projectRevision)
    // The query has already fixed stage and status, which is what the cast relies on. Without a
    // row, undefined is passed on.
    return row && (confirmationTable.fromRow(row) as Pending<Asked>)
  }

  /** The stage's latest answer. */
  async findConfirmed<Asked extends Stage>(projectId: string, stage: Asked): Promise<Confirmed<Asked> | undefined> {
    // Takes no revision, since the project moves on when a question is answered. The answer with
    // the highest revision wins.
    const row = this.database
      .prepare(
        `SELECT * FROM confirmations WHERE project_id = ? AND type = ? AND status = 'CONFIRMED'
         ORDER BY revision DESC LIMIT 1`,
      )
      .get(projectId, stage)
    return row && (confirmationTable.fromRow(row) as Confirmed<Asked>)
  }

  /** Opens a question. The project's own state stays as it is. */
  async savePending(input: ConfirmationRecord, inputEvent: ProjectEvent): Promise<void> {
    const record = confirmationRecordSchema.parse(input)
    if (record.status !== "PENDING") throw new Error("Only pending Confirmation records can be created")
    const event = projectEventSchema.parse(inputEvent)
    // The project is read inside the transaction, so the revision that is checked is the one at
    // which the question and its event are inserted.
    transaction(this.database, () => {
      const project = findProject(this.database, record.projectId)
      // An unknown project gives undefined here and fails with the same message as a wrong
      // revision.
      if (project?.statusRevision !== record.projectRevision) {
        throw new Error("Project revision does not match Confirmation")
      }
      if (!isEventOf(project)(event) || !isEventOfSession(project)(event)) {
        throw new Error("Confirmation event belongs to another Project or Session")
      }
      confirmationTable.insert(this.database, record)
      appendProjectEvent(this.database, event)
    })
  }

  /** Answers an open question, which moves the project on. */
  async saveConfirmed(input: ConfirmationChange): Promise<void> {
    const confirmation = confirmationRecordSchema.parse(input.confirmation)
    // Also narrows the type, so that confirmPending can count on a user result and a time of
    // confirmation.
    if (confirmation.status !== "CONFIRMED") throw new Error("Confirmation must be confirmed")
    const change = parseStateChange(input)
    // Runs before dualWrite, so a change whose parts do not belong together touches neither the
    // project nor the question.
    requireRelations(relations, { ...change, confirmation })
    await dualWrite(this.database, dualWriteRules.confirmation, {
      ...change,
      // Ties the answer to the project's change: if the question is no longer open, confirmPending
      // throws and the save fails.
      beforeSnapshot: () => confirmPending(this.database, confirmation),
    })
  }
}

/**
 * Checked against the project as it was before the change. A question asked at revision 4 needs a
 * previousProject at revision 4, although the new project is already further on.
 */
const relations: Relations<ConfirmationChange> = [
  [
    "Confirmation changed the Project identity",
    ({ previousProject, project, confirmation }) =>
      isSameProject(previousProject, project) && confirmation.projectId === project.id,
  ],
  [
    "Confirmation revision is stale",
    ({ previousProject, confirmation }) => confirmation.projectRevision === previousProject.statusRevision,
  ],
  ["Confirmation events belong to another Project or Session", (change) => hasOwnEvents(change, 2)],
]

/**
 * The status in the WHERE clause makes the update and the check a single step. A second answer
 * matches no row, changes is 0, and the call throws. The same happens if project, stage or
 * revision differ from the stored question.
 */
const confirmPending = (database: ProductDatabase, confirmation: Confirmed) => {
  const { id, projectId, stage, projectRevision, userResult, confirmedAt } = confirmation
  const { changes } = database
    .prepare(
      `UPDATE confirmations SET status = 'CONFIRMED', user_result_json = ?, confirmed_at = ?
       WHERE id = ? AND project_id = ? AND type = ? AND revision = ? AND status = 'PENDING'`,
    )
    .run(JSON.stringify(userResult), confirmedAt, id, projectId, stage, projectRevision)
  if (changes !== 1) throw new Error("Pending Confirmation changed or was already consumed")
}
