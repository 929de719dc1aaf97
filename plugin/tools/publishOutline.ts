import { randomUUID } from "node:crypto"
import { text, trimmedText } from "@vantelo/contracts/conventions"
import { outlinePageTypeSchema, standardOutlineSchema } from "@vantelo/contracts/outline"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { inTurn } from "@vantelo/desktop/lifecycle/project/inTurn"
import { installedCanvasFormat } from "@vantelo/desktop/templates/generation/installedTemplateFiles"
import { outlineSaved } from "@vantelo/desktop/workflows/standard/StandardOutlineService"
import * as z from "zod"
import { boundProject } from "../boundProject.ts"
import { type PluginOptions, pluginServices } from "../PluginServices.ts"
import { answer, defineTool } from "../Tool.ts"

const outlineArguments = z.object({
  pages: z
    .array(
      z.object({
        pageType: outlinePageTypeSchema,
        title: trimmedText(1, 200).describe("What the page concludes, in a sentence"),
        purpose: text(0, 1000).describe("What this page says, with every fact and figure that it needs"),
      }),
    )
    .min(8)
    .max(40)
    .describe("The pages in their order, from the cover to the ending"),
})

export const publishOutlineTool = (options: PluginOptions) =>
  defineTool({
    description:
      "Hands the presentation's outline to its user, who edits and confirms it. Each page is later drawn from its title and purpose alone.",
    args: outlineArguments,
    run: ({ pages }, context) =>
      inTurn(context.directory, async () => {
        const { runtime, artifacts, outlines } = pluginServices(options)
        const previousProject = boundProject(pluginServices(options), context)
        requireWanted(previousProject)
        const pageCount = pages.length
        // Each of these may be done again, should a later one fail.
        await runtime.completeTemplateSelection(previousProject)
        await runtime.installTemplateWorkspace(previousProject)
        await artifacts.prepareStage2({ project: previousProject, pageCount })
        const updatedAt = new Date().toISOString()
        // The user's answer to the strategy has named this revision, so the outline belongs to it as well.
        const { id: projectId, statusRevision: projectRevision } = previousProject
        const outline = standardOutlineSchema.parse(
          pages.map((page, index) => ({
            ...page,
            id: randomUUID(),
            projectId,
            projectRevision,
            pageNumber: index + 1,
            locked: false,
            updatedAt,
          })),
        )
        // Pages of a template can only be followed on their own canvas.
        const canvasFormat = (await installedCanvasFormat(previousProject.projectPath)) ?? previousProject.canvasFormat
        const project = { ...previousProject, canvasFormat, pageCount, updatedAt }
        await outlines.save({ previousProject, project, outline, event: outlineSaved(project, randomUUID()) })
        return answer(`Outline of ${pageCount} pages published`, { projectId, projectRevision, pageCount })
      }),
  })

const requireWanted = ({ workflowType, status }: ProjectSnapshot) => {
  if (workflowType === "generate-pptx" && status === "WAITING_SOLUTION_CONFIRMATION") return
  throw new Error(`No outline is wanted while the project is ${status}`)
}
