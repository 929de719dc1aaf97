import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { LocalBeautifyArtifactStore } from "../../storage/documents/LocalBeautifyArtifactStore.ts"
import type { GeneratedArtifact } from "../../storage/outlines/LocalStandardOutlinePersistence.ts"
import type { AgentSessionPort } from "../agent/createAgentSessionPort.ts"
import { agentTurns } from "../tools/agentTurns.ts"
import { beautifyPrompt } from "./beautifyPrompt.ts"
import { type BeautifyRouteInput, type BeautifyRouteStep, buildBeautifyGenerationRoute } from "./beautifyRoute.ts"
import { createPlannedDeck } from "./PlannedDeck.ts"

/** What an old deck says, how it is to look, and what of it is drawn. */
export interface BeautifyGenerationReader {
  readonly artifacts: Pick<LocalBeautifyArtifactStore, "loadLock" | "loadPlan">
  readonly loadGeneratedArtifacts: (projectId: string) => Promise<readonly GeneratedArtifact[]>
}

/** An old deck that gets the look which its user has confirmed. */
export const createBeautifyDeck = (sessions: Pick<AgentSessionPort, "prompt">, reader: BeautifyGenerationReader) =>
  createPlannedDeck<BeautifyRouteStep>({
    route: async (project) => {
      const input = await routeInputOf(reader, project)
      const artifacts = await reader.loadGeneratedArtifacts(project.id)
      return buildBeautifyGenerationRoute(input).map((step) => {
        const artifact = artifacts.find(({ pageKey }) => pageKey === step.page?.pageKey)
        return artifact ? { ...step, status: "SUCCEEDED", outputDigest: artifact.outputDigest } : step
      })
    },
    ask: async (project, { page }) => {
      if (!page) return
      const text = beautifyPrompt(await routeInputOf(reader, project), page)
      await sessions.prompt(project.sessionId, project.projectPath, text, agentTurns.lockedPage)
    },
  })

const routeInputOf = async (
  { artifacts }: BeautifyGenerationReader,
  project: ProjectSnapshot,
): Promise<BeautifyRouteInput> => {
  const [lock, plan] = await Promise.all([artifacts.loadLock(project), artifacts.loadPlan(project)])
  if (!lock || plan?.status !== "confirmed" || plan.contentDigest !== lock.contentDigest) {
    throw new Error("Beautify generation task requires the confirmed content lock")
  }
  const { id: projectId, statusRevision: projectRevision, canvasFormat, language, dazUrezidVersion } = project
  const { slides } = lock
  return { projectId, projectRevision, canvasFormat, language, runtimeVersion: dazUrezidVersion, plan, slides }
}
