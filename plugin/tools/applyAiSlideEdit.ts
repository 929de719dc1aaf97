import { calibrationProposalEditRequestSchema } from "@vantelo/contracts/calibrationCommands"
import { inTurn } from "@vantelo/desktop/lifecycle/project/inTurn"
import { boundProject } from "../boundProject.ts"
import { type PluginOptions, pluginServices } from "../PluginServices.ts"
import { answer, defineTool } from "../Tool.ts"

export const applyAiSlideEditTool = (options: PluginOptions) =>
  defineTool({
    description:
      "Proposes the requested edit of one slide, as a list of edit commands. Everything but the commands is carried over from the request's context, to the letter.",
    args: calibrationProposalEditRequestSchema.omit({ projectId: true }),
    run: (edit, context) =>
      inTurn(context.directory, async () => {
        const services = pluginServices(options)
        const { id: projectId } = boundProject(services, context)
        const { id, status, summary } = await services.proposals.stage({ ...edit, projectId }, context.sessionID)
        return answer("Slide edit proposed", { proposalId: id, status, summary })
      }),
  })
