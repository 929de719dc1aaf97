/** `node acceptAndDie.ts <database> <project> <file>`: accepts the deck's proposal, and is killed before it replaces the file. */
import fs from "node:fs"
import { syncBuiltinESMExports } from "node:module"
import { openProductDatabase } from "../../../storage/openProductDatabase.ts"
import { openCalibration } from "./openCalibration.ts"

const [databasePath = "", projectId = "", file = ""] = process.argv.slice(2)
const service = openCalibration(openProductDatabase(databasePath))
const { calibrationVersion, proposal } = await service.loadCalibration(projectId)
const { renameSync } = fs
fs.renameSync = (from, to) => {
  if (String(to).endsWith(file)) process.kill(process.pid, "SIGKILL")
  renameSync(from, to)
}
syncBuiltinESMExports()
const proposalId = proposal!.id
await service.executeCalibration({
  type: "ACCEPT_PROPOSAL",
  projectId,
  calibrationVersionId: calibrationVersion.id,
  proposalId,
})
