import { text, uuidSchema } from "@vantelo/contracts/conventions"
import { inTurn } from "@vantelo/desktop/lifecycle/project/inTurn"
import * as z from "zod"
import { boundProject } from "../boundProject.ts"
import { type PluginOptions, pluginServices } from "../PluginServices.ts"
import { answer, defineTool } from "../Tool.ts"
import { savePage } from "./savePage.ts"

export const repairQualityIssueTool = (options: PluginOptions) =>
  defineTool({
    description: "Saves a corrected page in place of the one that an issue of the quality check names.",
    args: z.object({ issueId: uuidSchema, svg: text(1) }),
    run: ({ issueId, svg }, context) =>
      inTurn(context.directory, async () => {
        const services = pluginServices(options)
        const project = boundProject(services, context)
        const slide = services.database
          .prepare(
            `SELECT slides.id, slides.page_index, slides.page_type, slides.page_key FROM quality_issues issue
             JOIN slides ON slides.id = issue.slide_id WHERE issue.id = ? AND issue.project_id = ?`,
          )
          .get(issueId, project.id)
        if (!slide) throw new Error("The issue names no page of this presentation")
        const pageIndex = Number(slide["page_index"])
        const page = { pageNumber: pageIndex, totalPages: project.pageCount, pageType: String(slide["page_type"]), svg }
        await savePage(services, page, context)
        const { statusRevision: projectRevision } = boundProject(services, context)
        const place = { slideId: String(slide["id"]), pageIndex, pageKey: String(slide["page_key"]) }
        return answer(`Page ${pageIndex} corrected`, { projectId: project.id, projectRevision, ...place })
      }),
  })
