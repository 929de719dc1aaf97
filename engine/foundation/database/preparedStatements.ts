import type { DatabaseSync, StatementSync } from "node:sqlite"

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
    const [oldest] = statements.keys()
    if (oldest !== undefined && statements.size >= capacity) statements.delete(oldest)
    statements.set(text, statement)
    return statement
  }
}
