import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import type { WorkObstacle } from "@vantelo/contracts/workObstacles"
import { INVALID_ARGUMENTS, NOT_YET, PAGE_COMPATIBILITY, VANTELO_SAVE_PAGE_TOOL } from "../tools/presentationTools.ts"

type ToolFailure = Extract<AgentSessionEvent, { type: "tool.failed" }>
type SessionFailure = Extract<AgentSessionEvent, { type: "session.error" }>

const isMendable = (error: string) => error.startsWith(PAGE_COMPATIBILITY) || error.startsWith(INVALID_ARGUMENTS)

/** The agent draws a page that is refused again by itself, and does first what has to come first. */
export const isRetryablePageFailure = ({ tool, error }: ToolFailure): boolean =>
  error.startsWith(NOT_YET) || (tool === VANTELO_SAVE_PAGE_TOOL && isMendable(error))

const runtimeErrors = [
  "Invalid DAZ Urezid skill root:",
  "DAZ Urezid runtime is not installed:",
  "Invalid DAZ Urezid manifest:",
]

export const agentToolFailureCode = (error: string): string => {
  if (error.startsWith(PAGE_COMPATIBILITY)) return "PAGE_REFUSED"
  // Where the engine sends a call whose arguments were cut off.
  if (error.includes("unavailable tool 'invalid'") || isMendable(error)) return "MODEL_OUTPUT_INVALID"
  if (runtimeErrors.some((beginning) => error.startsWith(beginning))) return "RUNTIME_UNAVAILABLE"
  return "SESSION_DISCONNECTED"
}

/** Servers that don't know how their model makes a call hand it on as text, for nobody's eyes. */
const writtenCall = /<tool_call>|(?:name"?\s*[:=]\s*"|functions?[=.]|>)vantelo_/

/** Why a turn has ended with words in place of a call. */
export const missingCallCode = (words: string): string => {
  if (writtenCall.test(words)) return "MODEL_LACKS_TOOLS"
  return words ? "AGENT_DECLINED" : "SESSION_DISCONNECTED"
}

/** How the engine says that it has no model to ask. */
const missingModel = [
  "No providers are available",
  "No models are available",
  "Model not found:",
  "Failed to initialize provider",
]

/** Providers say it in words of their own, and under several statuses. */
const outOfCredit = /\b(credits?|quota|billing|balance|payment|arrears)\b|余额|欠费|额度|充值/i

/** "Does not support tools", "no endpoints found that support tool use", or a server that has to be started otherwise. */
const lacksTools = /not support tools?\b|that support tool use|--enable-auto-tool-choice/i

const tooBusy =
  /too many requests|rate.?limit|\b429\b|overloaded|unavailable|capacity|exhausted|频繁|繁忙|限流|速率|并发|过载|负载/i

/** Limits that pass by themselves are told with words of quotas and payment, too. An address tells of all limits. */
const passesSoon = /(?<![/=])rate.?limit|per.?min|(?:retry|try again) (?:in|after) \d/i

export const sessionFailureCode = ({ modelRefused, isUnpaid, error }: SessionFailure): string => {
  if (modelRefused && lacksTools.test(error)) return "MODEL_LACKS_TOOLS"
  if (modelRefused && (isUnpaid || (outOfCredit.test(error) && !passesSoon.test(error)))) return "MODEL_OUT_OF_CREDIT"
  return modelRefused || missingModel.some((text) => error.includes(text)) ? "MODEL_REFUSED" : "SESSION_DISCONNECTED"
}

/** Why a model was given up that the engine had asked again and again. */
export const modelFailureCode = (message = ""): WorkObstacle => {
  if (passesSoon.test(message)) return "MODEL_RATE_LIMITED"
  if (outOfCredit.test(message)) return "MODEL_OUT_OF_CREDIT"
  return tooBusy.test(message) ? "MODEL_RATE_LIMITED" : "MODEL_NETWORK_ERROR"
}
