import { runtimeChannels as channels } from "@vantelo/contracts/runtimeStatus"
import type { VanteloRuntimeDiagnostics } from "../../runtime/diagnostics/createVanteloRuntimeDiagnostics.ts"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"

export const createVanteloWorkspaceIpcHandlers = (
  diagnostics: Pick<VanteloRuntimeDiagnostics, "getRuntimeStatus" | "runRuntimeSelfTest">,
  report: ReportFailure,
): Answers<typeof channels> => {
  const answer = answering(report)
  return {
    runtimeStatus: answer(channels.runtimeStatus, "getRuntimeStatus", async () => ({
      runtime: await diagnostics.getRuntimeStatus(),
    })),
    runtimeSelfTest: answer(channels.runtimeSelfTest, "runRuntimeSelfTest", async () => {
      const { runtime, checks } = await diagnostics.runRuntimeSelfTest()
      return { runtime, checks: [...checks] }
    }),
  }
}
