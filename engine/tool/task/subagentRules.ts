/** What an agent may do in a session that another one opens for it. */
import type * as Agent from "../../agent/Agent.ts"
import type { Rule, Ruleset } from "../../permission/PermissionRule.ts"

const denied = (permission: string): Rule => ({ permission, pattern: "*", action: "deny" })

/** Only agents whose own rules speak of these get them: the plan belongs to the caller, and so does delegation. */
const callersOwn = ["todowrite", "task"]

/** What is forbidden to the caller's session stays forbidden, and so does what lies outside the project. */
export const deriveSubagentSessionPermission = ({
  parentSessionPermission = [],
  subagent,
}: {
  readonly parentSessionPermission?: Ruleset | undefined
  readonly subagent: Pick<Agent.Info, "permission">
}): Ruleset => [
  ...parentSessionPermission.filter(
    ({ permission, action }) => permission === "external_directory" || action === "deny",
  ),
  ...callersOwn.filter((name) => !subagent.permission.some(({ permission }) => permission === name)).map(denied),
]

/** The same without the tools that only primary agents get. */
export const withoutPrimaryTools = (rules: Ruleset, primaryTools: ReadonlyArray<string>): Ruleset => {
  const isKnown = (name: string) =>
    rules.some(({ permission, pattern, action }) => permission === name && pattern === "*" && action === "deny")
  return [...rules, ...[...new Set(primaryTools)].filter((name) => !isKnown(name)).map(denied)]
}
