import { Effect } from "effect"
import { eq } from "../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../foundation/database/QueryBuilder.ts"
import { ProjectTable } from "../foundation/database/tables/project.ts"

export const projectRow = (db: QueryBuilder, id: string) =>
  Effect.map(db.select().from(ProjectTable).where(eq(ProjectTable.id, id)), ([row]) => row)
