import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { partTable, unchecked } from "./partTable.ts"

interface PageTable {
  readonly table: string
  /** The column that names the version or proposal, and the table where it lies. */
  readonly owner: string
  readonly ownerTable: string
  readonly order: string
}

/** The pages of versions or of proposals. */
export const pageTable = <Page extends object>(
  { table, owner, ownerTable, order }: PageTable,
  columns: Parameters<typeof partTable<Page>>[3],
) => {
  const { insert, fromRow } = partTable<Page>(owner, table, unchecked<Page>(), columns)
  return {
    insert,
    pagesOf: (database: ProductDatabase, ownerId: string): readonly Page[] =>
      database.prepare(`SELECT * FROM ${table} WHERE ${owner} = ? ORDER BY ${order}`).all(ownerId).map(fromRow),
    /** Those of all versions or proposals of a project, in one query. */
    pagesByOwner: (database: ProductDatabase, projectId: string) => {
      const rows = database
        .prepare(
          `SELECT page.* FROM ${ownerTable} owner JOIN ${table} page ON page.${owner} = owner.id
           WHERE owner.project_id = ? ORDER BY page.${owner}, page.${order}`,
        )
        .all(projectId)
      const groups = Map.groupBy(rows, (row) => row[owner])
      return (ownerId: string): readonly Page[] => groups.get(ownerId)?.map(fromRow) ?? []
    },
  }
}
