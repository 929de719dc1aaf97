/** The tools with which the engine's plugin lets the agent work on a project. */
export const VANTELO_RUNTIME_CAPABILITIES_TOOL = "vantelo_runtime_capabilities"
export const VANTELO_SAVE_PAGE_TOOL = "vantelo_save_page"
export const VANTELO_RUN_QUALITY_CHECK_TOOL = "vantelo_run_quality_check"
export const VANTELO_REPAIR_QUALITY_ISSUE_TOOL = "vantelo_repair_quality_issue"
export const VANTELO_APPLY_AI_SLIDE_EDIT_TOOL = "vantelo_apply_ai_slide_edit"
export const VANTELO_EXPORT_PPTX_TOOL = "vantelo_export_pptx"
export const VANTELO_PUBLISH_STRATEGY_TOOL = "vantelo_publish_strategy"
export const VANTELO_PUBLISH_OUTLINE_TOOL = "vantelo_publish_outline"
export const VANTELO_PUBLISH_USER_TEMPLATE_TOOL = "vantelo_publish_user_template"
export const VANTELO_SAVE_USER_TEMPLATE_PAGE_TOOL = "vantelo_save_user_template_page"
export const VANTELO_SAVE_FILL_PLAN_TOOL = "vantelo_save_fill_plan"

/** All of them have to be there before a deck can be generated. */
export const QUICK_GENERATION_TOOLS: readonly string[] = [
  VANTELO_RUNTIME_CAPABILITIES_TOOL,
  VANTELO_SAVE_PAGE_TOOL,
  VANTELO_RUN_QUALITY_CHECK_TOOL,
  VANTELO_REPAIR_QUALITY_ISSUE_TOOL,
  VANTELO_EXPORT_PPTX_TOOL,
]

/** So begins the message of a failure that the agent can mend by itself, with another page. */
export const PAGE_COMPATIBILITY = "Page compatibility: "

/** The same for a call that comes too early. */
export const NOT_YET = "Not yet: "

/** The same for a call that leaves out what the tool needs. */
export const INVALID_ARGUMENTS = "Invalid arguments: "
