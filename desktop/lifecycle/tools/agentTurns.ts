import * as tool from "./presentationTools.ts"

/** How long a turn goes on without its model, in milliseconds. It has no limit as a whole: a long deck takes an hour. */
export interface TurnLimits {
  /** The engine asks a model that fails again for ever, and its user wants to hear of it some time. */
  readonly failingModel: number
  /** A page can take minutes, unheard. */
  readonly silence: number
}

/** What the agent may do when it is prompted, and what ends its turn. */
export interface AgentTurn {
  /** All other tools are off. */
  readonly allowedTools: readonly string[]
  readonly toolChoice: "required"
  /** Of the model, if it has one of this name: without thinking first. */
  readonly variant?: "none"
  /** Whoever prompts waits for the end. A whole deck is followed by its events instead. */
  readonly awaitCompletion?: true
  /** Only its success makes the turn a success, and nobody waits for what the model says after it. */
  readonly terminalTool?: string
  readonly maxToolFailures?: number
  readonly limits: TurnLimits
}

const minute = 60_000
const limits: TurnLimits = { failingModel: 5 * minute, silence: 15 * minute }

/** A turn that is over with the success of one tool. */
const until = (terminalTool: string, allowedTools = [terminalTool]) =>
  ({ allowedTools, terminalTool, toolChoice: "required", awaitCompletion: true, limits }) as const

const atOnce = { variant: "none" } as const
const fewFailures = { maxToolFailures: 3 } as const

/** Each kind of turn. Whoever prompts the agent takes its row, and a session permits what the rows allow. */
export const agentTurns = {
  quickGeneration: {
    terminalTool: tool.VANTELO_EXPORT_PPTX_TOOL,
    allowedTools: [tool.VANTELO_SAVE_PAGE_TOOL, tool.VANTELO_RUN_QUALITY_CHECK_TOOL, tool.VANTELO_EXPORT_PPTX_TOOL],
    toolChoice: "required",
    ...atOnce,
    limits,
  },
  page: { ...until(tool.VANTELO_SAVE_PAGE_TOOL), ...atOnce },
  /** A page that has to keep the words of an old slide. A model that misses them so often never finds them. */
  lockedPage: { ...until(tool.VANTELO_SAVE_PAGE_TOOL), ...atOnce, maxToolFailures: 10 },
  qualityCheck: { ...until(tool.VANTELO_RUN_QUALITY_CHECK_TOOL), ...atOnce },
  strategy: { ...until(tool.VANTELO_PUBLISH_STRATEGY_TOOL), ...fewFailures },
  outline: { ...until(tool.VANTELO_PUBLISH_OUTLINE_TOOL), ...fewFailures },
  template: { ...until(tool.VANTELO_PUBLISH_USER_TEMPLATE_TOOL), ...atOnce },
  templateWithPages: {
    ...until(tool.VANTELO_PUBLISH_USER_TEMPLATE_TOOL, [
      tool.VANTELO_SAVE_USER_TEMPLATE_PAGE_TOOL,
      tool.VANTELO_PUBLISH_USER_TEMPLATE_TOOL,
    ]),
    ...atOnce,
  },
  /** What the agent has proposed counts, however the turn ends. */
  slideEdit: {
    allowedTools: [tool.VANTELO_APPLY_AI_SLIDE_EDIT_TOOL],
    toolChoice: "required",
    awaitCompletion: true,
    limits,
  },
  fillPlan: { ...until(tool.VANTELO_SAVE_FILL_PLAN_TOOL), ...atOnce, ...fewFailures },
} as const satisfies Readonly<Record<string, AgentTurn>>
