/*
 * Checks the rules that the schema itself enforces, by writing rows straight into the tables
 * without the stores that normally do so. A table of cases lists rows that must be accepted and
 * one more that must break a UNIQUE rule; a separate test covers what deleting a template does to
 * its draft. `add` fills in the required columns, so a case names only the fields that its rule
 * depends on.
 */
import { describe, expect, it } from "vitest"
import type { ProductDatabase, SqlValue } from "../ProductDatabase.ts"
import { temporaryStorage } from "../testing/temporaryStorage.ts"

type Fields = Readonly<Record<string, SqlValue>>

/** Adds a row. What the fields leave out but the table demands is "x", or 0 for numbers. */
const add = (database: ProductDatabase, table: string, fields: Fields) => {
  const demanded = database.prepare(`SELECT name, type FROM pragma_table_info(?) WHERE "notnull" = 1`).all(table)
  const fillers: Fields = Object.fromEntries(demanded.map(({ name, type }) => [name, type === "TEXT" ? "x" : 0]))
  // Given fields come last and win over the fillers. A filler "x" in a foreign key would name no
  // row, which is why the cases set `project_id` themselves.
  const row = { ...fillers, ...fields }
  const places = Object.keys(row).map(() => "?")
  database
    .prepare(`INSERT INTO ${table} (${Object.keys(row).join(", ")}) VALUES (${places.join(", ")})`)
    .run(...Object.values(row))
}

/** Storage with the project p and its slides s and t. */
const storageWithSlides = () => {
  const storage = temporaryStorage()
  add(storage.database, "projects", { id: "p" })
  for (const id of ["s", "t"]) add(storage.database, "slides", { id, project_id: "p" })
  return storage
}

describe("the database itself", () => {
  // PAUSED means different things in two cases: a paused run still counts as active and blocks the
  // READY one, whereas a paused draft waits, and it is GENERATING that blocks ANALYZING.
  const refusals: ReadonlyArray<
    readonly [promise: string, table: string, accepted: readonly Fields[], refused: Fields]
  > = [
    [
      "numbers a project's exports once",
      "exports",
      [{ id: "1", project_id: "p", version: 1 }],
      { id: "2", project_id: "p", version: 1 },
    ],
    [
      "numbers a slide's revisions once",
      "slide_revisions",
      [
        { id: "1", project_id: "p", slide_id: "s", version: 1 },
        { id: "2", project_id: "p", slide_id: "t", version: 1 },
      ],
      { id: "3", project_id: "p", slide_id: "s", version: 1 },
    ],
    [
      "keeps one active run to a project beside those that have ended",
      "workflow_runs",
      ["COMPLETED", "CANCELLED", "FAILED_FATAL", "FAILED_FATAL", "PAUSED"].map((status, index) => ({
        id: `${index}`,
        project_id: "p",
        status,
      })),
      { id: "9", project_id: "p", status: "READY" },
    ],
    [
      "keeps one template draft at work beside those that wait",
      "user_template_drafts",
      ["PAUSED", "FAILED", "WAITING_PUBLICATION", "GENERATING"].map((status) => ({ id: status, status })),
      { id: "9", status: "ANALYZING" },
    ],
    [
      "takes no two template names that differ in case only",
      "user_templates",
      [{ id: "1", name: "Annual report" }],
      { id: "2", name: "annual REPORT" },
    ],
    [
      "keeps one current calibration version to a project",
      "calibration_versions",
      [
        { id: "1", project_id: "p", sequence: 1, is_current: 0 },
        { id: "2", project_id: "p", sequence: 2, is_current: 1 },
      ],
      { id: "3", project_id: "p", sequence: 3, is_current: 1 },
    ],
    [
      "keeps one calibration baseline to a project",
      "calibration_versions",
      [
        { id: "1", project_id: "p", sequence: 1, source: "BASELINE" },
        { id: "2", project_id: "p", sequence: 2, source: "RESTORE" },
      ],
      { id: "3", project_id: "p", sequence: 3, source: "BASELINE" },
    ],
  ]
  it.each(refusals)("%s", (_, table, accepted, refused) => {
    using storage = storageWithSlides()
    for (const fields of accepted) add(storage.database, table, fields)
    // Matching SQLite's message makes sure that the UNIQUE rule refused the row, not a missing
    // value or a foreign key.
    expect(() => add(storage.database, table, refused)).toThrow("UNIQUE constraint failed")
  })

  // This relies on enforced foreign keys: ON DELETE SET NULL clears `template_id` and leaves the
  // draft.
  it("keeps a draft whose template is deleted", () => {
    using storage = temporaryStorage()
    add(storage.database, "user_templates", { id: "1" })
    add(storage.database, "user_template_drafts", { id: "d", template_id: "1" })
    storage.database.exec("DELETE FROM user_templates")
    expect(storage.database.prepare("SELECT id, template_id FROM user_template_drafts").all()).toEqual([
      { id: "d", template_id: null },
    ])
  })
})
