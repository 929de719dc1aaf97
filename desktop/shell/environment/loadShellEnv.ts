import type { Logger } from "../logs/runLog.ts"
import { type Environment, probe } from "./probe.ts"
import { isNushell } from "./userShell.ts"

/**
 * The variables that the user's login shell sets, which an application that is started by a click would lack. Takes some
 * seconds at most.
 */
export const loadShellEnv = async (
  shell: string,
  logger: Pick<Logger, "log">,
  timeout?: number,
): Promise<Environment | undefined> => {
  if (isNushell(shell)) {
    logger.log(`[server] Skipping shell env probe for nushell: ${shell}`)
    return undefined
  }
  const interactive = await probe(shell, "-il", timeout)
  if (interactive.type === "Timeout") {
    logger.log(`[server] Interactive shell env probe timed out: ${shell}`)
    return undefined
  }
  const [mode, result] =
    interactive.type === "Loaded" ? ["-il", interactive] : ["-l", await probe(shell, "-l", timeout)]
  if (result.type !== "Loaded") {
    logger.log(`[server] Falling back to app environment: ${shell}`)
    return undefined
  }
  logger.log(`[server] Loaded shell environment with ${mode} (${Object.keys(result.value).length} vars)`)
  return result.value
}
