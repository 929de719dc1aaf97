/*
 * Connects the project channels to the project service. Each handler takes the request of its
 * channel, calls one service method and shapes the result into the object that the channel
 * returns. All are made by the same `answer`, which is set up once with the function for reporting
 * failures.
 */
import { VANTELO_PROJECT_IPC as channels } from "@vantelo/contracts/projectChannels"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import { presentProject } from "../../lifecycle/project/requireActiveProject.ts"
import type { VanteloDesktopProjectService } from "./VanteloDesktopProjectService.ts"

export const createVanteloProjectIpcHandlers = (
  projects: VanteloDesktopProjectService,
  report: ReportFailure,
): Answers<typeof channels> => {
  const answer = answering(report)
  return {
    list: answer(channels.list, "list", async () => ({ projects: [...(await projects.list())] })),
    listRecent: answer(channels.listRecent, "listRecentProjects", async () => ({
      projects: [...(await projects.listRecentProjects())],
    })),
    get: answer(channels.get, "get", async ({ projectId }) => ({
      project: presentProject(await projects.get(projectId)),
    })),
    create: answer(channels.create, "create", (input) => projects.create(input)),
    open: answer(channels.open, "open", ({ projectId }) => projects.open(projectId)),
    setWorkspace: answer(channels.setWorkspace, "setWorkspace", ({ projectId, workspace }) =>
      projects.setWorkspace(projectId, workspace),
    ),
    recent: answer(channels.recent, "recent", async () => ({ recent: await projects.recent() })),
    removeRecent: answer(channels.removeRecent, "removeRecentProject", async ({ projectId }) => {
      await projects.removeRecentProject(projectId)
      // Reached only when the removal went through, as a failure rejects before it.
      return { removed: true as const }
    }),
    delete: answer(channels.delete, "deleteProject", async ({ projectId }) => {
      await projects.deleteProject(projectId)
      return { deleted: true as const }
    }),
    leaveWorkspace: answer(channels.leaveWorkspace, "leaveWorkspace", () => {
      projects.leaveWorkspace()
      return { cleared: true as const }
    }),
  }
}
