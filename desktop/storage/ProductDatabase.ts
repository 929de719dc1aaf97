/** The one connection to `vantelo.db`, shared by every store of the process. Statements run at once, in the order of the calls. */
export interface ProductDatabase {
  /** Runs one or more statements without parameters. */
  readonly exec: (sql: string) => void
  readonly prepare: (sql: string) => Statement
  /** Only who opened the connection closes it, after all stores have ended. */
  readonly close: () => void
}

/** Values take the places of the question marks in order. Flags are written as 0 and 1, objects as JSON text. */
export interface Statement {
  readonly run: (...values: readonly SqlValue[]) => { readonly changes: number | bigint }
  readonly get: (...values: readonly SqlValue[]) => Row | undefined
  readonly all: (...values: readonly SqlValue[]) => Row[]
}

export type SqlValue = null | string | number | bigint | Uint8Array
export type Row = Readonly<Record<string, SqlValue>>
