import { assert, it } from "@effect/vitest"
import { errorData, errorFormat, errorMessage, errorWithCauses } from "./errorFormat.ts"

class Hidden {
  constructor() {
    for (const name of ["a", "b"]) Object.defineProperty(this, name, { value: 1, enumerable: false })
  }
}

const cycle: Record<string, unknown> = {}
cycle["self"] = cycle

const nameless = Object.assign(new Error(""), { name: "", stack: "" })
const silent = {
  toString() {
    throw new Error("no text")
  },
}

it.each<[string, unknown, string, string]>([
  ["an error", Object.assign(new Error("broken"), { stack: "the stack" }), "the stack", "broken"],
  ["an error without stack", Object.assign(new TypeError("broken"), { stack: "" }), "TypeError: broken", "broken"],
  ["an error without message", Object.assign(new TypeError(), { stack: "s" }), "s", "TypeError"],
  ["an error without anything", nameless, ": ", ": "],
  ["an empty record", {}, "Error (no message)", "Error (no message)"],
  ["hidden fields", new Hidden(), "Hidden { a, b }", "Hidden { a, b }"],
  ["a cycle", cycle, "Unexpected error (unserializable)", "Unexpected error (unserializable)"],
  ["a text that can't be made", silent, "Error { toString }", "Error { toString }"],
  [
    "a serialised error",
    { name: "X", data: { message: "inside" } },
    '{\n  "name": "X",\n  "data": {\n    "message": "inside"\n  }\n}',
    "inside",
  ],
  ["an empty text", "", "", "unknown error"],
  ["nothing", undefined, "undefined", "undefined"],
])("%s", (_, value, format, message) => {
  assert.strictEqual(errorFormat(value), format)
  assert.strictEqual(errorMessage(value), message)
})

it("survives errors whose fields are no texts, or can't be read", () => {
  const getters = { message: { get: () => silent.toString() }, stack: { value: undefined } }
  const unreadable = Object.defineProperties(new TypeError(), getters)
  assert.strictEqual(errorFormat(unreadable), "TypeError: ")
  assert.strictEqual(errorMessage(unreadable), "TypeError")
  assert.deepStrictEqual(errorData(unreadable), { type: "TypeError", message: "TypeError", formatted: "TypeError: " })
  const record = Object.assign(new Error(), { message: { code: 5 }, stack: "" })
  assert.strictEqual(errorMessage(record), "Error")
  assert.strictEqual(errorData({ inner: unreadable })["inner"], "")
})

it("gives records that can be sent", () => {
  const cause = Object.assign(new Error("deeper"), { stack: "deeper stack" })
  const error = Object.assign(new RangeError("too far", { cause }), { stack: "stack" })
  assert.deepStrictEqual(errorData(error), {
    type: "RangeError",
    message: "too far",
    formatted: "stack",
    stack: "stack",
    cause: "deeper stack",
  })
  assert.deepStrictEqual(errorData(null), { type: "object", message: "null", formatted: "null" })
  const record = { status: 500, nested: {}, inner: new Error("x"), absent: undefined, type: 1, code: "E" }
  const { formatted, ...rest } = errorData(record)
  assert.include(formatted, '"status": 500')
  assert.deepStrictEqual(rest, {
    status: 500,
    nested: "[object Object]",
    inner: "x",
    code: "E",
    type: "Object",
    message: formatted,
  })
})

it("tells what led to an error, also in a circle", () => {
  const refused = Object.assign(new Error("refused"), { stack: "refused" })
  const failed = Object.assign(new Error("failed", { cause: refused }), { stack: "failed" })
  refused.cause = failed
  assert.strictEqual(errorWithCauses(failed), "failed\ncaused by: refused")
  assert.strictEqual(errorWithCauses("text"), "text")
})
