import { join } from "node:path"
import {
  resolveVanteloAgentEnvironment,
  type ServerPluginOptions,
  withVanteloServerPlugin,
} from "../lifecycle/agent/agentEnvironment.ts"
import type { PresentationRuntime } from "../runtime/installation/PresentationRuntime.ts"
import { application } from "../shell/application.ts"
import type { Logger } from "../shell/logs/runLog.ts"
import { databasePath } from "./databasePath.ts"
import {
  loadVanteloModelEnvironment,
  type VanteloModelSettingsService,
} from "./modelSettings/createVanteloModelSettingsService.ts"
import { root } from "./resolvePresentationRuntime.ts"

/** Answers anew for each start of the engine: the model of that moment, its key, and the presentation tools. */
export const createAgentEnvironment = (
  modelSettings: VanteloModelSettingsService,
  runtime: PresentationRuntime | undefined,
  logger: Logger,
) => {
  const plugin = runtime && serverPlugin(runtime)
  return async (): Promise<Readonly<Record<string, string>>> => {
    const model = await loadVanteloModelEnvironment(modelSettings, (error) =>
      // The message may hold what could not be read.
      logger.error("Vantelo model credential could not be injected", {
        error: error instanceof Error ? error.name : "unknown",
      }),
    )
    const environment = { ...resolveVanteloAgentEnvironment(model) }
    return plugin ? withVanteloServerPlugin(environment, plugin) : environment
  }
}

const serverPlugin = (runtime: PresentationRuntime): ServerPluginOptions => {
  const { userData, packaged } = application()
  const { bundledDazUrezidRoot, dazUrezidVersion } = runtime
  // The sources load several times slower than the one file that `npm start` makes of them.
  const builtPlugin = process.env["VANTELO_PLUGIN"]
  return {
    pluginBundlePath: packaged ? join(root, "plugin/dist/plugin.mjs") : builtPlugin || join(root, "plugin/main.ts"),
    skillParentPath: join(bundledDazUrezidRoot, dazUrezidVersion, "skills"),
    manifestPath: join(root, "runtime", "manifests", "daz-urezid.json"),
    // Where the skill pack is installed, which need not be the application's own folder.
    userDataRoot: runtime.userDataRoot,
    bundledRoot: bundledDazUrezidRoot,
    pythonExecutable: runtime.pythonExecutable,
    databasePath: databasePath(userData),
  }
}
