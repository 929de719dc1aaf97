import { mkdirSync } from "node:fs"
import { dirname } from "node:path"
import { applyMigrations } from "./migrations.ts"
import { openNodeDatabase } from "./openNodeDatabase.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { bringMovedProjectsHome } from "./movedProjects.ts"
import { settleRecentWrites } from "./recentWrites.ts"

/** Opens the product's database ready for use: with its current schema, and with all projects in one piece. */
export const openProductDatabase = (filename: string): ProductDatabase => {
  mkdirSync(dirname(filename), { recursive: true })
  const database = openNodeDatabase(filename)
  try {
    applyMigrations(database)
    bringMovedProjectsHome(database, filename)
    settleRecentWrites(database)
    return database
  } catch (failure) {
    database.close()
    throw failure
  }
}
