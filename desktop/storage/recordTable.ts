import type { ProductDatabase, Row, SqlValue } from "./ProductDatabase.ts"

/** How fields are kept that SQLite has no type for. */
const forms = {
  flag: { toValue: (content: unknown) => (content === true ? 1 : 0), fromValue: (value: SqlValue) => value === 1 },
  json: {
    toValue: (content: unknown) => JSON.stringify(content),
    fromValue: (value: SqlValue) => JSON.parse(String(value)),
  },
  plain: { toValue: (content: unknown) => content as SqlValue, fromValue: (value: SqlValue): unknown => value },
}

// Of a union of records each may have fields that the others lack.
type FieldOf<Item> = Item extends unknown ? keyof Item & string : never

/** The table's columns, each with the record's field that it holds and, unless that is text or a number, its form. */
type Columns<Item> = Readonly<Record<string, FieldOf<Item> | readonly [field: FieldOf<Item>, form: keyof typeof forms]>>

interface Schema<Item> {
  readonly parse: (input: unknown) => Item
}

/** Puts records into a table and reads them back. Absent fields are NULL; columns that aren't named stay as they are. */
export const recordTable = <Item extends object>(table: string, schema: Schema<Item>, columns: Columns<Item>) => {
  const columnNames: readonly string[] = Object.keys(columns)
  const fields = Object.entries(columns).map(([name, column]) => {
    const [field, form] = typeof column === "string" ? [column, "plain" as const] : column
    return { name, field, ...forms[form] }
  })
  const places = columnNames.map(() => "?").join(", ")
  const insertion = `INSERT INTO ${table} (${columnNames.join(", ")}) VALUES (${places})`
  const valuesOf = (item: Item): SqlValue[] => {
    const contents = item as Readonly<Record<string, unknown>>
    return fields.map(({ field, toValue }) => (contents[field] === undefined ? null : toValue(contents[field])))
  }
  return {
    columnNames,
    /** The statement that inserts `valuesOf` a record. */
    insertion,
    valuesOf,
    /** The record as `saveRow` takes it. */
    rowOf: (item: Item): Row => {
      const values = valuesOf(item)
      return Object.fromEntries(columnNames.map((name, index) => [name, values[index] ?? null]))
    },
    insert: (database: ProductDatabase, item: Item): void => {
      database.prepare(insertion).run(...valuesOf(item))
    },
    fromRow: (row: Row): Item => {
      const contents: Record<string, unknown> = {}
      for (const { name, field, fromValue } of fields) {
        const value = row[name]
        if (value !== null && value !== undefined) contents[field] = fromValue(value)
      }
      return schema.parse(contents)
    },
  }
}
