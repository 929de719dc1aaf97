import * as z from "zod"
import { boundProject } from "../boundProject.ts"
import { type PluginOptions, pluginServices } from "../PluginServices.ts"
import { answer, defineTool } from "../Tool.ts"

export const runtimeCapabilitiesTool = (options: PluginOptions) =>
  defineTool({
    description: "Tells what the presentation runtime of this project can do.",
    args: z.object({ projectId: z.string().optional() }),
    run: async ({ projectId }, context) => {
      const services = pluginServices(options)
      const project = boundProject(services, context, projectId)
      const { version, capabilities } = await services.runtime.resolveRuntime(project)
      return answer(`Runtime ${version}`, { projectId: project.id, runtimeVersion: version, capabilities })
    },
  })
