import { existsSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { VANTELO_SCHEMA_VERSION } from "../../storage/schema/schemaVersion.ts"

export const SUPPORTED_DAZ_UREZID_VERSION = "6.4.0"

/**
 * Whether the data of a user come from earlier skill packs alone. This build makes projects too before its runtime could
 * be installed, for want of space perhaps, and the marker of the cutover goes with the runtime's folder. So whatever
 * can't be read counts as this build's: nobody's work is deleted on a guess.
 */
export const isOfEarlierBuild = (userData: string): boolean => {
  try {
    const { schema, versions } = storedIn(join(userData, "database", "vantelo.db"))
    const packs = [...versions, ...versionsIn(join(userData, "projects"))]
    if (packs.length === 0) return schema !== VANTELO_SCHEMA_VERSION
    return packs.every((version) => typeof version === "string" && version !== SUPPORTED_DAZ_UREZID_VERSION)
  } catch {
    return false
  }
}

const storedIn = (file: string): { readonly schema?: unknown; readonly versions: readonly unknown[] } => {
  if (!existsSync(file)) return { versions: [] }
  using database = new DatabaseSync(file, { readOnly: true })
  const schema = database.prepare("PRAGMA user_version").get()?.["user_version"]
  const projects = database.prepare("SELECT name FROM sqlite_schema WHERE name = 'projects'").get()
  const rows = projects ? database.prepare("SELECT daz_urezid_version AS version FROM projects").all() : []
  return { schema, versions: rows.map(({ version }) => version) }
}

const versionsIn = (projects: string): readonly unknown[] =>
  namesIn(projects)
    .map((id) => join(projects, id, "project.json"))
    .filter(existsSync)
    .map((file) => JSON.parse(readFileSync(file, "utf8")).dazUrezidVersion)

const namesIn = (folder: string) => (existsSync(folder) ? readdirSync(folder) : [])
