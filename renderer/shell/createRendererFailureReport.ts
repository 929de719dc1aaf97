import type { RendererFailureReport } from "../bridge/VanteloBridge.ts"
import { redactLocalPaths } from "./redactLocalPaths.ts"

const longest = 2000

/** What the log keeps of a failure of the interface: its message without local paths, and where it happened. */
export const createRendererFailureReport = (
  error: unknown,
  metadata: { readonly version?: string | undefined; readonly os?: string | undefined } = {},
): RendererFailureReport => {
  const { name, message } = error instanceof Error ? error : new Error(String(error))
  return {
    error: redactLocalPaths(`${name}: ${message}`).slice(0, longest),
    url: "vantelo://desktop",
    version: metadata.version,
    platform: "desktop",
    os: metadata.os,
  }
}
