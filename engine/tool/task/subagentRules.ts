/** What an agent may do in a session that another one opens for it. */
import type * as Agent from "../../agent/Agent.ts"
import type { Rule, Ruleset } from "../../permission/PermissionRule.ts"
import * as Wildcard from "../../foundation/Wildcard.ts"

const denied = (permission: string): Rule => ({ permission, pattern: "*", action: "deny" })

/** Only agents whose own rules speak of these get them: the plan belongs to the caller, and so does delegation. */
const callersOwn = ["todowrite", "task"]

/** Whether one of two wildcard patterns matches all that the other does. */
const includes = (outer: string, inner: string) => Wildcard.match(inner, outer)
const overlap = (a: string, b: string) => includes(a, b) || includes(b, a)

/** One of the agent's own rules, where the caller's session wants to be asked. */
const askedWithin = (own: Rule, asked: Ruleset): Ruleset => {
  if (own.action !== "allow") return [own]
  const isSmaller = ({ pattern }: Rule) => pattern !== own.pattern && includes(own.pattern, pattern)
  return asked.every(isSmaller) ? [own, ...asked] : [{ ...own, action: "ask" }]
}

/**
 * What the caller's session wants to be asked for. The last rule decides, so what the agent's own rules forbid follows once
 * more: a question must not lift it.
 */
const questions = (session: Ruleset, own: Ruleset): Ruleset => {
  const asked = session.filter(({ action }) => action === "ask")
  return [...new Set(asked.map(({ permission }) => permission))].flatMap((name) => {
    const concerned = own.filter(({ permission }) => overlap(permission, name))
    const firstDenial = concerned.findIndex(({ action }) => action === "deny")
    const again = firstDenial < 0 ? [] : concerned.slice(firstDenial)
    return [
      ...asked.filter(({ permission }) => permission === name),
      ...again.flatMap((rule) => {
        const permission = includes(rule.permission, name) ? name : rule.permission
        const others = asked.filter((each) => overlap(each.permission, permission))
        return askedWithin({ ...rule, permission }, others)
      }),
    ]
  })
}

/** What the caller's session forbids or asks for holds here too, and so does what lies outside the project. */
export const deriveSubagentSessionPermission = ({
  parentSessionPermission = [],
  subagent,
}: {
  readonly parentSessionPermission?: Ruleset | undefined
  readonly subagent: Pick<Agent.Info, "permission">
}): Ruleset => [
  ...questions(
    parentSessionPermission.filter(({ permission }) => permission !== "external_directory"),
    subagent.permission,
  ),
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
