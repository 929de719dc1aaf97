import { join } from "node:path"
import {
  createVanteloRuntimeDiagnostics,
  type VanteloRuntimeDiagnostics,
} from "../runtime/diagnostics/createVanteloRuntimeDiagnostics.ts"
import { applyVanteloV6DataCutover } from "../runtime/installation/applyVanteloV6DataCutover.ts"
import type { PresentationRuntime } from "../runtime/installation/PresentationRuntime.ts"
import { shipsPython } from "../runtime/installation/shipsPython.ts"
import { application } from "../shell/application.ts"
import type { Logger } from "../shell/logs/runLog.ts"
import { runsInBackground } from "./engineServer.ts"
import { startupMetrics } from "./startupMetrics.ts"

/** Where the application's own files begin. */
export const root = join(import.meta.dirname, "..", "..")

/** Finds what checks and exports slides, and leaves the data behind that it can't open. */
export const resolvePresentationRuntime = async (logger: Logger): Promise<VanteloRuntimeDiagnostics> => {
  const { userData } = application()
  const options = { userDataRoot: userData, resourcesPath: root, packaged: shipsPython(root) }
  const diagnostics = createVanteloRuntimeDiagnostics(options, {
    // Without tools no deck can be made, and pages are to say so.
    ...(runsInBackground && { bootstrap: refuseInBackground }),
    onFailure: (error) => logger.warn("Vantelo presentation runtime can't be used", { error }),
  })
  const runtime = await diagnostics.initialize()
  if (runtime) {
    const { applied, deleted } = await applyVanteloV6DataCutover(userData, runtime.dazUrezidVersion)
    if (applied) logger.log("Vantelo DAZ Urezid v6 data cutover applied", { deleted })
  }
  await describe(runtime, diagnostics, logger)
  startupMetrics.mark("runtime-resolved")
  return diagnostics
}

const refuseInBackground = async () => {
  throw new Error("An engine in the background has no presentation tools")
}

const describe = async (
  runtime: PresentationRuntime | undefined,
  diagnostics: VanteloRuntimeDiagnostics,
  logger: Logger,
) => {
  const { state, components } = await diagnostics.getRuntimeStatus()
  logger.log("Vantelo presentation runtime resolved", {
    available: runtime !== undefined,
    pythonVersion: runtime?.pythonVersion,
    dazUrezidVersion: runtime?.dazUrezidVersion,
    state,
    failureCodes: components.flatMap(({ failureCode }) => failureCode ?? []),
  })
}
