/** What an agent may do, without asking or at all. */
import { Schema, SchemaGetter } from "effect"

export const Action = Schema.Literals(["ask", "allow", "deny"]).annotate({ identifier: "PermissionActionConfig" })

/** Each is compared with whole command lines, and a longer one would keep the engine busy. */
const longestPattern = 2000

const hasShortPatterns = Schema.makeFilter((patterns: Readonly<Record<string, unknown>>) =>
  Object.keys(patterns).every(({ length }) => length <= longestPattern)
    ? undefined
    : `A pattern may have ${longestPattern} characters at most`,
)

/** Pattern to action. The last pattern that matches decides, so the order of the keys has a meaning. */
export const Patterns = Schema.Record(Schema.String, Action)
  .check(hasShortPatterns)
  .annotate({ identifier: "PermissionObjectConfig" })

export const Rule = Schema.Union([Action, Patterns]).annotate({ identifier: "PermissionRuleConfig" })

/** These have no subject for a pattern to match. */
const ActionOnly = Schema.TemplateLiteral([
  Schema.Literals(["todowrite", "question", "webfetch", "websearch", "doom_loop"]),
])

/** Two maps over the same keys rather than declared keys: those would move to the front and change who decides. */
export const Rules = Schema.StructWithRest(Schema.Struct({}), [
  Schema.Record(Schema.String, Rule),
  Schema.Record(ActionOnly, Action),
]) as unknown as Schema.$Record<Schema.String, typeof Rule>
export type Rules = typeof Rules.Type

const isNumber = (name: string) => /^\d+$/.test(name)

/**
 * The rules of an object in their order. JavaScript puts names that are numbers first, wherever they were written: what is
 * forbidden there would be allowed by a later "*", so it comes last.
 */
export const inOrder = <A>(rules: Readonly<Record<string, A>>): ReadonlyArray<readonly [name: string, rule: A]> => {
  const entries = Object.entries(rules)
  const isDisplaced = ([name, rule]: readonly [string, A]) => isNumber(name) && rule === "deny"
  return [...entries.filter((entry) => !isDisplaced(entry)), ...entries.filter(isDisplaced)]
}

/** An action alone stands for a rule about everything. */
export const Info = Schema.Union([Action, Rules])
  .annotate({ identifier: "PermissionConfig" })
  .pipe(
    Schema.decodeTo(Rules, {
      decode: SchemaGetter.transform((written) => (typeof written === "string" ? { "*": written } : written)),
      encode: SchemaGetter.passthrough(),
    }),
  )
