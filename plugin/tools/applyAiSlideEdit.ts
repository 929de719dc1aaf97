import { calibrationProposalEditRequestSchema } from "@vantelo/contracts/calibrationCommands"
import type { StoredProposal } from "@vantelo/desktop/calibration/stores/CalibrationProposal"
import { inTurn } from "@vantelo/desktop/lifecycle/project/inTurn"
import { boundProject } from "../boundProject.ts"
import { type PluginOptions, pluginServices } from "../PluginServices.ts"
import { answer, defineTool } from "../Tool.ts"

export const applyAiSlideEditTool = (options: PluginOptions) =>
  defineTool({
    description:
      "Proposes the requested edit of one slide, as a list of edit commands. Everything but the commands is carried over from the request's context, to the letter. An edit that was refused can be mended and sent again.",
    args: calibrationProposalEditRequestSchema.omit({ projectId: true }),
    run: (edit, context) =>
      inTurn(context.directory, async () => {
        const services = pluginServices(options)
        const { id: projectId } = boundProject(services, context)
        const proposal = await services.proposals.stage({ ...edit, projectId }, context.sessionID)
        return answer("Slide edit proposed", resultOf(proposal, edit.slideId))
      }),
  })

const resultOf = ({ id: proposalId, projectId, risk, status, summary = "" }: StoredProposal, slideId: string) => ({
  ...{ projectId, slideId, proposalId, risk, summary },
  // This slide is done, whatever has become of others.
  status: status === "READY" || status === "ACCEPTED" ? status : "PARTIAL",
})
