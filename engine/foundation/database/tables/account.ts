/** Accounts at the hosted service. */
import { Timestamps } from "../columns.ts"
import { integer, primaryKey, sqliteTable, text } from "../drizzle.ts"

const access = {
  email: text().notNull(),
  url: text().notNull(),
  access_token: text().notNull(),
  refresh_token: text().notNull(),
  token_expiry: integer(),
}

export const AccountTable = sqliteTable("account", { id: text().primaryKey(), ...access, ...Timestamps })

/** One row: the account and the organisation in use. */
export const AccountStateTable = sqliteTable("account_state", {
  id: integer().primaryKey(),
  active_account_id: text().references(() => AccountTable.id, { onDelete: "set null" }),
  active_org_id: text(),
})

/** Accounts as earlier builds kept them. */
export const ControlAccountTable = sqliteTable(
  "control_account",
  {
    ...access,
    active: integer({ mode: "boolean" })
      .notNull()
      .$defaultFn(() => false),
    ...Timestamps,
  },
  (table) => [primaryKey({ columns: [table.email, table.url] })],
)
