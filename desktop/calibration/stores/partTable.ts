import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { recordTable } from "../../storage/recordTable.ts"

type TableOf<Item extends object> = ReturnType<typeof recordTable<Item>>

/** A table of records that don't say whose they are: a column of its own, `owner`, does. */
export const partTable = <Item extends object>(owner: string, ...table: Parameters<typeof recordTable<Item>>) => {
  const { columnNames, fromRow, valuesOf }: TableOf<Item> = recordTable(...table)
  const columns = [owner, ...columnNames]
  const insertion = `INSERT INTO ${table[0]} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})`
  return {
    fromRow,
    insert: (database: ProductDatabase, ownerId: string, item: Item): void => {
      database.prepare(insertion).run(ownerId, ...valuesOf(item))
    },
  }
}

/** For `recordTable`: takes rows as they are. Who reads them checks them, or wants to see damaged ones too. */
export const unchecked = <Item>() => ({ parse: (input: unknown) => input as Item })
