import { LocalExportPersistence } from "../exports/LocalExportPersistence.ts"
import { openNodeDatabase } from "../openNodeDatabase.ts"

/** A process that dies at the end of an export, when everything is in place but the commit. */
const [databasePath = "", change = ""] = process.argv.slice(2)
const database = openNodeDatabase(databasePath)
const exec = (sql: string) => {
  if (sql === "COMMIT") process.kill(process.pid, "SIGKILL")
  database.exec(sql)
}
await new LocalExportPersistence({ ...database, exec }).saveState(JSON.parse(change))
