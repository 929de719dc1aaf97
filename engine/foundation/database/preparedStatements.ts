import type { DatabaseSync, StatementSync } from "node:sqlite"

/** What Node says of a text that holds only comments: until its version 24.24 when such a statement is used. */
const NO_STATEMENT: ReadonlyArray<string | undefined> = ["ERR_INVALID_ARG_VALUE", "ERR_INVALID_STATE"]

const holdsStatement = (native: DatabaseSync, text: string) => {
  try {
    return native.prepare(text).sourceSQL !== ""
  } catch (error) {
    return !NO_STATEMENT.includes((error as NodeJS.ErrnoException).code)
  }
}

/** SQLite prepares the first statement of a text and passes over the others, which would never run. */
const refuseSecond = (native: DatabaseSync, text: string, { sourceSQL }: StatementSync) => {
  const rest = text.slice(sourceSQL.length).trim()
  if (rest !== "" && holdsStatement(native, rest)) {
    throw new Error(`A text holds one statement, and this one goes on: ${rest}`)
  }
}

/**
 * Prepares every text once, for that costs as much as executing it. Only the latest texts are kept, because some
 * queries never come twice.
 */
export const preparedStatements = (native: DatabaseSync, capacity = 200) => {
  const statements = new Map<string, StatementSync>()
  return (text: string): StatementSync => {
    const known = statements.get(text)
    if (known) return known
    const statement = native.prepare(text)
    refuseSecond(native, text, statement)
    const [oldest] = statements.keys()
    if (oldest !== undefined && statements.size >= capacity) statements.delete(oldest)
    statements.set(text, statement)
    return statement
  }
}
