import { type UserTemplateAsset, userTemplateAssetSchema } from "@vantelo/contracts/templateAsset"
import { type UserTemplateDraft, userTemplateDraftSchema } from "@vantelo/contracts/userTemplateDraft"
import { DatabaseStore } from "../../storage/DatabaseStore.ts"
import type { ProductDatabase, Row } from "../../storage/ProductDatabase.ts"
import { saveRow } from "../../storage/rows.ts"
import { transaction } from "../../storage/transaction.ts"

/** Records in their order. One that can't be read any more hides no other one. */
export interface Listing<Item> {
  readonly items: readonly Item[]
  readonly unreadable: number
}

/** The records of the user's own templates, and of the drafts that become them. */
export class SqliteUserTemplateRepository extends DatabaseStore {
  async saveTemplate(template: UserTemplateAsset): Promise<void> {
    this.#saveTemplate(template)
  }

  async findTemplateById(id: string): Promise<UserTemplateAsset | undefined> {
    const row = this.database.prepare("SELECT template_json FROM user_templates WHERE id = ?").get(id)
    return row && templateOf(row)
  }

  /** The newest first. */
  async listTemplates(): Promise<Listing<UserTemplateAsset>> {
    const query = "SELECT template_json FROM user_templates ORDER BY created_at DESC, id DESC"
    return readable(this.database.prepare(query).all(), templateOf)
  }

  async deleteTemplate(id: string): Promise<void> {
    this.database.prepare("DELETE FROM user_templates WHERE id = ?").run(id)
  }

  async saveDraft(input: UserTemplateDraft): Promise<void> {
    const draft = userTemplateDraftSchema.parse(input)
    const { id, templateId = null, operation, status, createdAt, updatedAt } = draft
    saveRow(this.database, "user_template_drafts", {
      id,
      template_id: templateId,
      operation,
      status,
      draft_json: JSON.stringify(draft),
      created_at: createdAt,
      updated_at: updatedAt,
    })
  }

  async findDraftById(id: string): Promise<UserTemplateDraft | undefined> {
    return findDraft(this.database, id)
  }

  /** The newest first. */
  async listDrafts(): Promise<Listing<UserTemplateDraft>> {
    const query = "SELECT draft_json FROM user_template_drafts ORDER BY created_at DESC, id DESC"
    return readable(this.database.prepare(query).all(), draftOf)
  }

  async deleteDraft(id: string): Promise<void> {
    this.#deleteDraft(id)
  }

  /** The draft ends in the moment in which its template appears. */
  async publishDraft(draftId: string, template: UserTemplateAsset): Promise<void> {
    transaction(this.database, () => {
      this.#saveTemplate(template)
      this.#deleteDraft(draftId)
    })
  }

  /** Drafts that can't be read any more would otherwise count as being worked on for ever. */
  async releaseUnreadableDrafts(): Promise<void> {
    const rows = this.database.prepare("SELECT id, draft_json FROM user_template_drafts").all()
    for (const row of rows.filter((each) => readable([each], draftOf).unreadable > 0)) {
      this.database.prepare("UPDATE user_template_drafts SET status = 'FAILED' WHERE id = ?").run(row["id"] ?? null)
    }
  }

  #saveTemplate(input: UserTemplateAsset): void {
    const template = userTemplateAssetSchema.parse(input)
    const { id, name, kind, status, contentDigest, runtimeVersion, createdAt, updatedAt } = template
    saveRow(this.database, "user_templates", {
      id,
      name,
      kind,
      status,
      content_digest: contentDigest,
      runtime_version: runtimeVersion,
      template_json: JSON.stringify(template),
      created_at: createdAt,
      updated_at: updatedAt,
    })
  }

  #deleteDraft(id: string): void {
    this.database.prepare("DELETE FROM user_template_drafts WHERE id = ?").run(id)
  }
}

/** For the agent's tools, which know a draft by its folder alone. */
export const findDraft = (database: ProductDatabase, id: string): UserTemplateDraft | undefined => {
  const row = database.prepare("SELECT draft_json FROM user_template_drafts WHERE id = ?").get(id)
  return row && draftOf(row)
}

const templateOf = (row: Row) => userTemplateAssetSchema.parse(documentIn(row, "template_json"))
const draftOf = (row: Row) => userTemplateDraftSchema.parse(documentIn(row, "draft_json"))

const documentIn = (row: Row, column: string): unknown => {
  const text = row[column]
  if (typeof text !== "string") throw new Error(`User template row ${column} must be text`)
  return JSON.parse(text)
}

const readable = <Item>(rows: readonly Row[], read: (row: Row) => Item): Listing<Item> => {
  const items = rows.flatMap((row) => {
    try {
      return [read(row)]
    } catch {
      return []
    }
  })
  return { items, unreadable: rows.length - items.length }
}
