import type { PermissionRule } from "@vantelo/engine/client/operations"
import { agentTurns } from "./agentTurns.ts"
import { VANTELO_RUNTIME_CAPABILITIES_TOOL } from "./presentationTools.ts"

const allow = (permission: string, pattern = "*"): PermissionRule => ({ permission, pattern, action: "allow" })
const deny = (permission: string, pattern = "*"): PermissionRule => ({ permission, pattern, action: "deny" })

const toolsOfTurns = new Set(Object.values(agentTurns).flatMap(({ allowedTools }) => allowedTools))

/**
 * What the agent may do in every session of the product, whichever turns it will have: the engine keeps these rules with the
 * session. Of those that fit a request, the last one decides.
 */
export const VANTELO_SESSION_PERMISSIONS: readonly PermissionRule[] = [
  deny("*"),
  allow("read"),
  deny("read", "*.env"),
  deny("read", "*.env.*"),
  ...["edit", "glob", "grep", "question"].map((permission) => allow(permission)),
  allow(VANTELO_RUNTIME_CAPABILITIES_TOOL),
  ...[...toolsOfTurns].map((tool) => allow(tool)),
  deny("skill"),
  allow("skill", "daz-urezid"),
  deny("external_directory"),
  deny("bash"),
]
