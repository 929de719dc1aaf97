import type { ProductDatabase } from "../ProductDatabase.ts"

/** The schema that this build works with. The file keeps its own in `user_version`; a new file has 0. */
export const VANTELO_SCHEMA_VERSION = 12

export const storedSchemaVersion = (database: ProductDatabase) =>
  Number(database.prepare("PRAGMA user_version").get()?.["user_version"] ?? 0)

export const refuseNewerSchema = (database: ProductDatabase): void => {
  const version = storedSchemaVersion(database)
  if (version > VANTELO_SCHEMA_VERSION) {
    throw new Error(`Database schema ${version} is newer than supported ${VANTELO_SCHEMA_VERSION}`)
  }
}
