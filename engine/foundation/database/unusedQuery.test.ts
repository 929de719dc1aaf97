import { RuleTester } from "oxlint/plugins-dev"
import { describe, it } from "vitest"
// @ts-expect-error: the linter loads plain JavaScript.
import plugin from "./unusedQuery.lint.js"

const errors = [{ message: "This query never runs. Put `yield*` before it, or return it." }]

Object.assign(RuleTester, { describe, it })

new RuleTester().run("unused-query", plugin.rules["unused-query"], {
  valid: [
    "function* f() { yield* db.delete(table).where(condition) }",
    "const f = (tx) => tx.insert(table).values(row)",
    "names.delete(name)",
  ],
  invalid: [
    { code: "db.delete(table)", errors },
    { code: "const f = (tx) => { tx.insert(table).values(row).onConflictDoNothing() }", errors },
    { code: "database.db.update(table).set(values)", errors },
  ],
})
