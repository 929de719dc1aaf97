/*
 * Keeps one-time permissions for AI edits in a table. `create` stores one; `consume` compares it
 * with the edit about to be made and deletes it in the same transaction, so a second use of the ID
 * finds no row. `remove` takes one back unused.
 */
import {
  type AiSlideEditAuthorization,
  type AiSlideEditAuthorizationConsumption,
  aiSlideEditAuthorizationConsumptionSchema,
  aiSlideEditAuthorizationSchema,
} from "@vantelo/contracts/slideEditing"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { recordTable } from "../../storage/recordTable.ts"
import { transaction } from "../../storage/transaction.ts"

const authorizationTable = recordTable("ai_slide_edit_authorizations", aiSlideEditAuthorizationSchema, {
  id: "id",
  project_id: "projectId",
  session_id: "sessionId",
  slide_id: "slideId",
  project_revision: "projectRevision",
  source_digest: "sourceDigest",
  instruction: "instruction",
  expires_at: "expiresAt",
})

/**
 * Compared with `===`, field by field. The expiry isn't among them, because it is compared as a
 * time.
 */
const bound = ["projectId", "sessionId", "slideId", "projectRevision", "sourceDigest", "instruction"] as const

/** Each lets the agent make one edit of one page in one state. */
export class SlideEditAuthorizations {
  readonly #database: ProductDatabase

  constructor(database: ProductDatabase) {
    this.#database = database
  }

  async create(authorization: AiSlideEditAuthorization): Promise<void> {
    authorizationTable.insert(this.#database, aiSlideEditAuthorizationSchema.parse(authorization))
  }

  /** It counts once, and only for exactly what it was given for. */
  async consume(input: AiSlideEditAuthorizationConsumption): Promise<void> {
    const use = aiSlideEditAuthorizationConsumptionSchema.parse(input)
    transaction(this.#database, () => {
      const row = this.#database.prepare("SELECT * FROM ai_slide_edit_authorizations WHERE id = ?").get(use.id)
      const given = row && authorizationTable.fromRow(row)
      const isValid =
        given &&
        bound.every((field) => given[field] === use[field]) &&
        Date.parse(given.expiresAt) > Date.parse(use.consumedAt)
      // An unknown ID, a differing field and a passed expiry give the same error, and the row
      // stays, since the deletion comes after. The expiry has to be later than `consumedAt`: with
      // both at 10:00 the use is refused.
      if (!isValid) throw new Error("AI Slide edit authorization is invalid or expired")
      this.#remove(use.id)
    })
  }

  async remove(id: string): Promise<void> {
    // An ID that isn't stored passes quietly: the deletion then matches no row.
    if (id.trim() === "") throw new Error("AI Slide edit authorization ID is required")
    this.#remove(id)
  }

  #remove(id: string): void {
    this.#database.prepare("DELETE FROM ai_slide_edit_authorizations WHERE id = ?").run(id)
  }
}
