import { assert, describe, it } from "vitest"
import * as Identifier from "./Identifier.ts"

const timePart = (body: string) => body.slice(0, 12)
const wrap = 2 ** 36

describe("identifiers", () => {
  it("sort by the time and the order of their making, or against it", () => {
    for (const direction of ["ascending", "descending"] as const) {
      const made = [1e12, 1e12, 1e12, 1e12 + 1, 1e12 + 5].map((time) => Identifier.body(direction, time))
      assert.deepStrictEqual(made.toSorted(), direction === "descending" ? made.toReversed() : made)
    }
  })

  it("have the form that earlier databases hold", () => {
    const made = Identifier.body("ascending", 1_750_000_000_000)
    assert.strictEqual(timePart(made), "77420dc00001")
    assert.match(made, /^[0-9a-f]{12}[0-9A-Za-z]{14}$/)
    Identifier.body("ascending", 1)
    assert.strictEqual(timePart(Identifier.body("descending", 1_750_000_000_000)), "88bdf23ffffe")
  })

  it("carry into the next millisecond when one brings more than 4095", () => {
    const crowded = Array.from({ length: 4097 }, () => Identifier.body("ascending", 5e11))
    assert.strictEqual(timePart(crowded[4096]!), timePart(Identifier.body("ascending", 5e11 + 1)))
    assert.strictEqual(new Set(crowded).size, crowded.length)
  })

  it("begin anew after 2^36 milliseconds", () => {
    const [early, late] = [Identifier.body("ascending", 7), Identifier.body("ascending", 7 + wrap)]
    assert.strictEqual(timePart(early), timePart(late))
  })
})
