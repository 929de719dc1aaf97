/** What the engine tells models in its own words. Import it as a namespace: `Prompt.explore_default`. */
import { text, textWithReturns } from "./text.ts"

export { buildPrompt } from "./buildPrompt.ts"
export * from "./familyPrompt.ts"

const replaced = (whole: string, changes: Readonly<Record<string, string>>) =>
  Object.entries(changes).reduce((changed, [before, after]) => changed.replaceAll(before, after), whole)

/** Agents with a prompt of their own. The newer generation has its own copies, which begin with "PROMPT_". */
export const title_default = textWithReturns("agents/title")
export const PROMPT_TITLE = replaced(title_default, { "≤": "<=", "→": "->", "import.ts": "upload.ts" })

export const summary_default = textWithReturns("agents/summary")
export const PROMPT_SUMMARY = summary_default

export const compaction_default = textWithReturns("agents/compaction")
export const PROMPT_COMPACTION = compaction_default

export const explore_default = textWithReturns("agents/explore")
/** This agent has no shell. */
export const PROMPT_EXPLORE = explore_default.replace(/^- Use Bash .*\r\n/m, "")

/** Has a model write an agent. */
export const generate_default = textWithReturns("agents/generate")

/** Reminders, added to what the user says. "${planInfo}" stands for a sentence about the plan's file. */
export const plan_default = textWithReturns("reminders/plan")
export const plan_mode_default = textWithReturns("reminders/plan-mode")
export const build_switch_default = textWithReturns("reminders/build-switch")

/** Built-in commands. "$ARGUMENTS" stands for what the user adds, "${path}" for the project's directory. */
export const initialize_default = text("commands/initialize")
export const review_default = text("commands/review")
export const PROMPT_REVIEW = review_default
  .replace(/^- Don't report style preferences .*\n/m, "")
  .replace(/ Avoid phrasing like .*$/m, "")

/** The built-in skill. */
export const customize_tessaret_default = text("skills/customize-tessaret")
