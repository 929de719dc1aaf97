import type * as Agent from "../../agent/Agent.ts"
import { evaluate } from "../../permission/PermissionRule.ts"

const lineFor = ({
  name,
  description = "This subagent should only be called manually by the user.",
}: Agent.Info): string => `- ${name}: ${description}`

/** Tells an agent to whom it can give a task. */
export const describeTask = (caller: Pick<Agent.Info, "permission">, agents: ReadonlyArray<Agent.Info>): string => {
  const subagents = agents
    .filter(({ mode, name }) => mode !== "primary" && evaluate("task", name, caller.permission).action !== "deny")
    .toSorted((one, other) => one.name.localeCompare(other.name))
  return `Available agent types and the tools they have access to:\n${subagents.map(lineFor).join("\n")}`
}
