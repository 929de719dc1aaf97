import type { PermissionRule } from "@vantelo/engine/client/operations"
import * as tools from "./presentationTools.ts"

const allow = (permission: string, pattern = "*"): PermissionRule => ({ permission, pattern, action: "allow" })
const deny = (permission: string, pattern = "*"): PermissionRule => ({ permission, pattern, action: "deny" })

/** What the agent may do in every session of the product. Of the rules that fit a request, the last one decides. */
export const VANTELO_SESSION_PERMISSIONS: readonly PermissionRule[] = [
  deny("*"),
  allow("read"),
  deny("read", "*.env"),
  deny("read", "*.env.*"),
  ...["edit", "glob", "grep", "question"].map((permission) => allow(permission)),
  allow(tools.VANTELO_RUNTIME_CAPABILITIES_TOOL),
  allow(tools.VANTELO_SAVE_PAGE_TOOL),
  allow(tools.VANTELO_RUN_QUALITY_CHECK_TOOL),
  allow(tools.VANTELO_EXPORT_PPTX_TOOL),
  allow(tools.VANTELO_PUBLISH_STRATEGY_TOOL),
  allow(tools.VANTELO_PUBLISH_OUTLINE_TOOL),
  allow(tools.VANTELO_PUBLISH_USER_TEMPLATE_TOOL),
  allow(tools.VANTELO_SAVE_USER_TEMPLATE_PAGE_TOOL),
  allow(tools.VANTELO_APPLY_AI_SLIDE_EDIT_TOOL),
  allow(tools.VANTELO_SAVE_FILL_PLAN_TOOL),
  deny("skill"),
  allow("skill", "daz-urezid"),
  deny("external_directory"),
  deny("bash"),
]
