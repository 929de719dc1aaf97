/** What an agent may do. Of all rules that match, the last one decides, so their order has a meaning. */
import { Schema } from "effect"
import { inOrder } from "../config/document/ConfigPermissionV1.ts"
import * as Global from "../foundation/environment/Global.ts"
import { inHome } from "../foundation/pathNamed.ts"
import * as Wildcard from "../foundation/Wildcard.ts"
import { matcherOf } from "./ruledFiles.ts"

export const Action = Schema.Literals(["allow", "deny", "ask"]).annotate({ identifier: "PermissionAction" })
export type Action = typeof Action.Type

export const Rule = Schema.Struct({
  /** A wildcard pattern of names such as "bash", "edit" or "read". */
  permission: Schema.String,
  /** A wildcard pattern of what the permission is wanted for: paths, commands, names. */
  pattern: Schema.String,
  action: Action,
}).annotate({ identifier: "PermissionRule" })
export type Rule = typeof Rule.Type

export const Ruleset = Schema.Array(Rule).annotate({ identifier: "PermissionRuleset" })
export type Ruleset = typeof Ruleset.Type

/** How the configuration writes rules: a permission with an action, or with an action for each pattern. */
type Written = Readonly<Record<string, Action | Readonly<Record<string, Action>>>>

/** `$HOME/notes` is `~/notes`. */
const placed = (pattern: string): string =>
  pattern.startsWith("$HOME") ? Global.Path.home + pattern.slice("$HOME".length) : inHome(pattern)

export const fromConfig = (config: Written): Ruleset =>
  inOrder(config).flatMap(([permission, rule]) =>
    typeof rule === "string"
      ? [{ permission, pattern: "*", action: rule }]
      : inOrder(rule).map(([pattern, action]) => ({ permission, pattern: placed(pattern), action })),
  )

/** Later rulesets decide over earlier ones. */
export const merge = (...rulesets: ReadonlyArray<Ruleset>): Ruleset => rulesets.flat()

/** What no rule speaks of is asked. */
const lastOf = (ruleset: Ruleset, permission: string, isMeant: (pattern: string) => boolean): Rule =>
  ruleset.findLast((rule) => Wildcard.match(permission, rule.permission) && isMeant(rule.pattern)) ?? {
    permission,
    pattern: "*",
    action: "ask",
  }

/** The rule that decides. */
export const evaluate = (permission: string, pattern: string, ...rulesets: ReadonlyArray<Ruleset>): Rule =>
  lastOf(merge(...rulesets), permission, (written) => Wildcard.match(pattern, written))

/** The same in a project that begins at this root, where rules may name a file by its whole path, too. */
export const evaluateIn = (root: string, permission: string, pattern: string, ruleset: Ruleset): Rule =>
  lastOf(ruleset, permission, matcherOf(permission, pattern, root))

/** Tools that share a permission. Every other one has its own, of the same name. */
const sharedPermissions: Readonly<Record<string, string>> = {
  edit: "edit",
  write: "edit",
  apply_patch: "edit",
  list_mcp_resources: "read",
  list_mcp_resource_templates: "read",
  read_mcp_resource: "read",
}

const forbidsAll = ({ pattern, action }: Rule) => pattern === "*" && action === "deny"

const isHidden = (tool: string, ruleset: Ruleset): boolean => {
  const permission = Object.hasOwn(sharedPermissions, tool) ? sharedPermissions[tool]! : tool
  const last = ruleset.findLast((rule) => Wildcard.match(permission, rule.permission))
  return last !== undefined && forbidsAll(last)
}

/** Whether an agent may be left with a tool whose name begins so. Nobody needs to know yet which tools there are. */
export const mayLeaveTool = (beginning: string, ruleset: Ruleset): boolean => {
  const last = ruleset.findLast((rule) =>
    forbidsAll(rule) ? Wildcard.covers(beginning, rule.permission) : Wildcard.reaches(beginning, rule.permission),
  )
  return last === undefined || !forbidsAll(last)
}

/** The tools that an agent can't use for anything, and need not know of. */
export const disabled = (toolIDs: Iterable<string>, ruleset: Ruleset): ReadonlySet<string> =>
  new Set([...toolIDs].filter((tool) => isHidden(tool, ruleset)))

/** The others, of tools by their names. */
export const visibleTools = <A>(tools: Readonly<Record<string, A>>, ruleset: Ruleset): Readonly<Record<string, A>> =>
  Object.fromEntries(Object.entries(tools).filter(([tool]) => !isHidden(tool, ruleset)))
