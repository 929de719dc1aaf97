import { assert, it } from "@effect/vitest"
import { Schema } from "effect"
import { NamedError } from "./NamedError.ts"

class Lost extends NamedError.create("LostError", { path: Schema.String }) {}

it("a named error is recognised after its way over the wire", () => {
  const error = new Lost({ path: "/a" }, { cause: "why" })
  const copy: unknown = JSON.parse(JSON.stringify(error.toObject()))
  assert.deepStrictEqual(copy, { name: Lost.errorName, data: { path: "/a" } })
  assert.include(error, { name: "LostError", message: "LostError", cause: "why" })
  assert.isTrue(error instanceof NamedError && Lost.isInstance(copy) && Schema.is(Lost.Schema)(copy))
  assert.isFalse(NamedError.Unknown.isInstance(copy) || Lost.isInstance(null))
})
