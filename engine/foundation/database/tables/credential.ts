import { jsonColumn, Timestamps } from "../columns.ts"
import { integer, sqliteTable, text } from "../drizzle.ts"

/** Credentials of integrations. `connector_id`, `method_id` and `active` are left from an earlier layout. */
export const CredentialTable = sqliteTable("credential", {
  id: text().primaryKey(),
  integration_id: text(),
  label: text().notNull(),
  value: jsonColumn().notNull(),
  connector_id: text(),
  method_id: text(),
  active: integer(),
  ...Timestamps,
})
