import { lstat, readFile, realpath } from "node:fs/promises"
import { join } from "node:path"
import { strategistResultSchema } from "@vantelo/contracts/confirmUi"
import type { TemplateAdaptationPolicy } from "@vantelo/contracts/templateAdaptation"
import { isInside } from "../../files/paths.ts"
import { readTemplateAdaptation } from "./templateAdaptation.ts"

const LARGEST_RESULT = 256 * 2 ** 10

/** How closely the user of a project wants its slides to follow their template, if they were asked. */
export const readConfirmedTemplateAdaptation = async (
  projectPath: string,
): Promise<TemplateAdaptationPolicy | undefined> => {
  const project = await realpath(projectPath)
  const path = join(project, "confirm_ui", "result.json")
  const entry = await lstat(path).catch((failure: NodeJS.ErrnoException) => {
    if (failure.code === "ENOENT") return undefined
    throw failure
  })
  if (!entry) return undefined
  if (!entry.isFile() || entry.size > LARGEST_RESULT || !isInside(project, await realpath(path))) {
    throw new Error("Template adaptation result must be a bounded project file")
  }
  const result = strategistResultSchema.parse(JSON.parse(await readFile(path, "utf8")))
  if (result.stage !== "final" || result.status !== "confirmed") return undefined
  return readTemplateAdaptation(result.mode_behavior)
}
