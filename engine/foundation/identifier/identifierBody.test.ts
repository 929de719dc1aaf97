import { assert, describe, it } from "vitest"
import * as identifier from "./identifierBody.ts"

const timePart = (body: string) => body.slice(0, 12)
const wrap = 2 ** 36

describe("identifiers", () => {
  it("sort by the time and the order of their making, or against it", () => {
    for (const descending of [false, true]) {
      const made = [1e12, 1e12, 1e12, 1e12 + 1, 1e12 + 5].map((time) => identifier.create(descending, time))
      assert.deepStrictEqual(made.toSorted(), descending ? made.toReversed() : made)
    }
  })

  it("have the form that earlier databases hold", () => {
    const made = identifier.create(false, 1_750_000_000_000)
    assert.strictEqual(timePart(made), "77420dc00001")
    assert.match(made, /^[0-9a-f]{12}[0-9A-Za-z]{14}$/)
    identifier.create(false, 1)
    assert.strictEqual(timePart(identifier.create(true, 1_750_000_000_000)), "88bdf23ffffe")
  })

  it("carry into the next millisecond when one brings more than 4095", () => {
    const crowded = Array.from({ length: 4097 }, () => identifier.create(false, 5e11))
    assert.strictEqual(timePart(crowded[4096]!), timePart(identifier.create(false, 5e11 + 1)))
    assert.strictEqual(new Set(crowded).size, crowded.length)
  })

  it("begin anew after 2^36 milliseconds", () => {
    const [early, late] = [identifier.create(false, 7), identifier.create(false, 7 + wrap)]
    assert.strictEqual(timePart(early), timePart(late))
  })
})
