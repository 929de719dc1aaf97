import { inTurn } from "@vantelo/desktop/lifecycle/project/inTurn"
import {
  draftIdSchema,
  pageRoleSchema,
  readStagedPages,
  stageTemplatePage,
  templateSvgSchema,
} from "@vantelo/desktop/templates/pages/stagedPages"
import { LARGEST_TEMPLATE_PAGE, MOST_TEMPLATE_PAGES } from "@vantelo/desktop/templates/pages/templateLimits"
import * as z from "zod"
import { boundDraft } from "../boundDraft.ts"
import { pageGuide, type PluginOptions, pluginServices } from "../PluginServices.ts"
import { answer, defineTool } from "../Tool.ts"
import { acceptedTemplatePage, readPageRules } from "./acceptedTemplatePage.ts"

const pageArguments = z.strictObject({
  draftId: draftIdSchema,
  kind: z.enum(["layout", "deck"]),
  totalPages: z.int().min(1).max(MOST_TEMPLATE_PAGES),
  pageNumber: z.int().min(1).max(MOST_TEMPLATE_PAGES),
  role: pageRoleSchema.describe('The kind of page, such as "cover" or "content"'),
  svg: templateSvgSchema.describe("The whole page as one SVG document"),
})

const description = `Checks one page of a user template and saves it. Call it again with a corrected page when it names errors. A page has at most ${LARGEST_TEMPLATE_PAGE / 2 ** 10} KiB and no words of the source deck, which are refused and named. Pages are drawn as those of presentations:`

export const saveUserTemplatePageTool = (options: PluginOptions) =>
  defineTool({
    description: `${description}\n\n${pageGuide(options)}`,
    args: pageArguments,
    run: ({ pageNumber, role, svg, ...roster }, { directory, sessionID: sessionId, ...context }) =>
      inTurn(directory, async () => {
        const { folder } = boundDraft(pluginServices(options), options, { directory, ...context }, roster)
        const { draftId, kind, totalPages } = roster
        const rules = await readPageRules(folder)
        // The next turn could do nothing with a roster of another length.
        if (totalPages !== rules.pageCount) throw new Error(`totalPages must be ${rules.pageCount}`)
        const { length: saved } = await readStagedPages(folder)
        if (pageNumber > totalPages) throw new Error(`pageNumber must be 1 to ${totalPages}`)
        if (pageNumber > saved + 1) throw new Error(`Page ${saved + 1} comes next`)
        const page = acceptedTemplatePage({ pageNumber, role, svg }, rules)
        await stageTemplatePage(folder, { draftId, kind, totalPages, sessionId }, page)
        const completedPages = Math.max(saved, pageNumber)
        const result = { draftId, pageNumber, totalPages, completedPages }
        return answer(`Page ${pageNumber} of ${totalPages}`, result, { completedPages, totalPages })
      }),
  })
