/** `node countUntilKilled.ts <database> <project>`: counts in the first title of the deck, and says each number once it is stored. */
import { writeSync } from "node:fs"
import { openProductDatabase } from "../../../storage/openProductDatabase.ts"
import { openCalibration } from "./openCalibration.ts"

const [databasePath = "", projectId = ""] = process.argv.slice(2)
const service = openCalibration(openProductDatabase(databasePath))
let workspace = await service.loadCalibration(projectId)
const pageId = workspace.pages[0]!.id
workspace = await service.loadCalibration(projectId, { panel: "PAGE", pageId })
const title = workspace.editing!.document.elements.find((element) => element.kind === "text")!
for (let count = Number(title.text) + 1; ; count++) {
  const page = () => ({ projectId, calibrationVersionId: workspace.calibrationVersion.id, pageId })
  const change = { kind: "TEXT", elementId: title.id, value: String(count) } as const
  workspace = await service.executeCalibration({ type: "APPLY_ELEMENT_CHANGE", ...page(), change })
  writeSync(1, `${count}\n`)
  if (count % 2 === 0) workspace = await service.executeCalibration({ type: "CHECKPOINT_DRAFT", ...page() })
}
