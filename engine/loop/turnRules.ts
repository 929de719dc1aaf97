/** What a prompt forbids for the turn that it opens. The session's own rules stay as they are. */
import { merge, type Ruleset } from "../permission/PermissionRule.ts"
import type { User } from "../session/record/Message.ts"
import type { SessionInfo } from "../session/record/SessionInfo.ts"
import type { PromptOperations } from "../tool/PromptOperations.ts"

const forbiddenIn = ({ tools = {} }: Pick<User, "tools">) => Object.keys(tools).filter((tool) => tools[tool] === false)

export const withTurnRules = (session: SessionInfo, user: Pick<User, "tools">): SessionInfo => {
  const rules: Ruleset = forbiddenIn(user).map((permission) => ({ permission, pattern: "*", action: "deny" }))
  return { ...session, permission: merge(session.permission ?? [], rules) }
}

/** Other agents that are asked to help may do no more than the one who asks. */
export const withinTurn = (operations: PromptOperations, user: Pick<User, "tools">): PromptOperations => {
  const forbidden = Object.fromEntries(forbiddenIn(user).map((tool) => [tool, false]))
  return {
    ...operations,
    prompt: (input) => operations.prompt({ ...input, tools: { ...input.tools, ...forbidden } }),
  }
}
