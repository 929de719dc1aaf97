import type { ProductDatabase, Row } from "../../storage/ProductDatabase.ts"

/**
 * Makes the ways to find one record of a project: `finderIn("calibration_proposals", read)("AND id = ?")`. What picks the
 * record has a question mark for each further value of the call.
 */
export const finderIn =
  <Item>(table: string, read: (database: ProductDatabase, row: Row) => Item) =>
  (choice: string) => {
    const query = `SELECT * FROM ${table} WHERE project_id = ? ${choice} LIMIT 1`
    return (database: ProductDatabase, projectId: string, ...values: string[]): Item | undefined => {
      const row = database.prepare(query).get(projectId, ...values)
      return row && read(database, row)
    }
  }
