import { VANTELO_AGENT_THINKING_IPC } from "@vantelo/contracts/agentEvents"
import type { Channel } from "@vantelo/contracts/channel"
import { VANTELO_MODEL_SETTINGS_IPC } from "@vantelo/contracts/modelSettings"
import { VANTELO_PROJECT_IPC } from "@vantelo/contracts/projectChannels"
import { VANTELO_TEMPLATE_IPC } from "@vantelo/contracts/templateChannels"
import { VANTELO_WORKSPACE_IPC } from "@vantelo/contracts/workspaceChannels"
import { handle } from "../../shell/windows/trustedChannels.ts"
import type { Answers } from "./answering.ts"

/** Who answers the product's channels, area by area. */
export interface ProductAnswers {
  readonly projects: Answers<typeof VANTELO_PROJECT_IPC>
  readonly workspaces: Answers<typeof VANTELO_WORKSPACE_IPC>
  readonly modelSettings: Answers<typeof VANTELO_MODEL_SETTINGS_IPC>
  readonly templates: Answers<typeof VANTELO_TEMPLATE_IPC>
  readonly agentThinking?: Answers<typeof VANTELO_AGENT_THINKING_IPC> | undefined
}

/** Opens every channel of the product to the pages, once. A page's call brings one request. */
export const registerVanteloIpcHandlers = (answers: ProductAnswers): void => {
  register(VANTELO_PROJECT_IPC, answers.projects)
  register(VANTELO_WORKSPACE_IPC, answers.workspaces)
  register(VANTELO_MODEL_SETTINGS_IPC, answers.modelSettings)
  register(VANTELO_TEMPLATE_IPC, answers.templates)
  if (answers.agentThinking) register(VANTELO_AGENT_THINKING_IPC, answers.agentThinking)
}

const register = <Rows extends Readonly<Record<string, Channel>>>(rows: Rows, answers: Answers<Rows>) => {
  for (const [key, { name }] of Object.entries(rows)) {
    handle(name, (window, request) => answers[key]!(request, window))
  }
}
