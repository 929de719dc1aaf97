import type { ExportVersion } from "@vantelo/contracts/export"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { inTurn } from "@vantelo/desktop/lifecycle/project/inTurn"
import { NOT_YET, VANTELO_RUN_QUALITY_CHECK_TOOL } from "@vantelo/desktop/lifecycle/tools/presentationTools"
import { LocalExportPersistence } from "@vantelo/desktop/storage/exports/LocalExportPersistence"
import { SqliteExportHistoryPersistence } from "@vantelo/desktop/storage/exports/SqliteExportHistoryPersistence"
import * as z from "zod"
import { boundProject } from "../boundProject.ts"
import { type PluginOptions, type PluginServices, pluginServices } from "../PluginServices.ts"
import { answer, defineTool, type ToolContext } from "../Tool.ts"

export const exportPptxTool = (options: PluginOptions) =>
  defineTool({
    description:
      "Writes the checked presentation as an editable PowerPoint file. Call it after a check without errors.",
    args: z.object({}),
    run: (_args, context) =>
      inTurn(context.directory, async () => {
        const services = pluginServices(options)
        const project = boundProject(services, context)
        if (project.workflowType !== "quick-generate" && project.workflowType !== "generate-pptx") {
          throw new Error("This project is exported by its user")
        }
        const version = (await delivered(services, project)) ?? (await make(services, project, context))
        return answer(`Version ${version.version}`, resultOf(project.id, version))
      }),
  })

/** Whoever asks twice gets the same deck. */
const delivered = async ({ database }: PluginServices, { id, status, latestExportId }: ProjectSnapshot) => {
  if (status !== "COMPLETED" || !latestExportId) return undefined
  const versions = await new SqliteExportHistoryPersistence(database).listVersions(id)
  return versions.find((version) => version.id === latestExportId)
}

const make = async (services: PluginServices, project: ProjectSnapshot, context: ToolContext) => {
  const quality = await new LocalExportPersistence(services.database).loadLatestQuality(project.id)
  if (quality?.status !== "PASSED") {
    const advice = `call ${VANTELO_RUN_QUALITY_CHECK_TOOL}, save corrected pages until it passes, and then export`
    throw new Error(`${NOT_YET}the presentation must pass its quality check first; ${advice}`)
  }
  await services.runtime.assertAttribution(project)
  const request = { project, sessionId: context.sessionID, signal: context.abort }
  return (await services.exports.run(request)).exportVersion
}

const resultOf = (projectId: string, { id: exportId, version, pageCount, fileSize, warnings }: ExportVersion) => ({
  projectId,
  projectStatus: "COMPLETED",
  exportId,
  version,
  pageCount,
  fileSize,
  warnings,
})
