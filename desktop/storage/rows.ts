import type { ProductDatabase, Row, SqlValue } from "./ProductDatabase.ts"

/** Inserts a row, or changes the one that has its id. Columns that aren't named stay as they are. */
export const saveRow = (database: ProductDatabase, table: string, row: Row): void => {
  const names = Object.keys(row)
  // SQLite would look through all rows that refer to an id which is set again.
  const changes = names.filter((name) => name !== "id").map((name) => `${name} = excluded.${name}`)
  const insertion = `INSERT INTO ${table} (${names.join(", ")}) VALUES (${names.map(() => "?").join(", ")})`
  database.prepare(`${insertion} ON CONFLICT(id) DO UPDATE SET ${changes.join(", ")}`).run(...Object.values(row))
}

/** Writes these values into all rows that meet the condition, and answers how many there are. */
export const changeRows = (
  database: ProductDatabase,
  table: string,
  values: Row,
  condition: string,
  parameters: readonly SqlValue[],
): number | bigint => {
  const assignments = Object.keys(values).map((name) => `${name} = ?`)
  const statement = `UPDATE ${table} SET ${assignments.join(", ")} WHERE ${condition}`
  return database.prepare(statement).run(...Object.values(values), ...parameters).changes
}
