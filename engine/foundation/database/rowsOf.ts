import type { SQLInputValue, StatementSync } from "node:sqlite"

export interface Reading {
  /** Gives integers as they are, as `bigint`. Otherwise those beyond 2^53 come as the nearest number. */
  readonly exact: boolean
  /** Gives rows as lists of values. */
  readonly asArrays: boolean
}

const rounded = (row: Record<string, unknown>) => {
  for (const column of Object.keys(row)) if (typeof row[column] === "bigint") row[column] = Number(row[column])
  return row
}

/** Executes a statement and gives all its rows. */
export const rowsOf = (
  statement: StatementSync,
  parameters: ReadonlyArray<unknown>,
  { exact, asArrays }: Reading,
): ReadonlyArray<any> => {
  const read = (exactly: boolean) => {
    statement.setReadBigInts(exactly)
    return statement.all(...(parameters as ReadonlyArray<SQLInputValue>))
  }
  statement.setReturnArrays(asArrays)
  if (exact) return read(true)
  // Node refuses large integers as numbers, when the statement has done its work. Only what just reads can start over.
  if (/\breturning\b/i.test(statement.sourceSQL)) return read(true).map(rounded)
  try {
    return read(false)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ERR_OUT_OF_RANGE") throw error
    return read(true).map(rounded)
  }
}
