import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import { PAGE_COMPATIBILITY, VANTELO_SAVE_PAGE_TOOL } from "../tools/presentationTools.ts"

type ToolFailure = Extract<AgentSessionEvent, { type: "tool.failed" }>

/** The agent draws a page that is refused again by itself. */
export const isRetryablePageFailure = ({ tool, error }: ToolFailure): boolean =>
  tool === VANTELO_SAVE_PAGE_TOOL && error.startsWith(PAGE_COMPATIBILITY)

const runtimeErrors = [
  "Invalid DAZ Urezid skill root:",
  "DAZ Urezid runtime is not installed:",
  "Invalid DAZ Urezid manifest:",
]

export const agentToolFailureCode = (error: string): string => {
  // Where the engine sends a call whose arguments were cut off.
  if (error.includes("unavailable tool 'invalid'")) return "MODEL_OUTPUT_INVALID"
  if (runtimeErrors.some((beginning) => error.startsWith(beginning))) return "RUNTIME_UNAVAILABLE"
  return "SESSION_DISCONNECTED"
}
