import { assert, describe, it } from "@effect/vitest"
import { patchJsonc } from "./patchJsonc.ts"

const lines = (...text: ReadonlyArray<string>) => text.join("\n")

const file = lines(
  `// mine`,
  `{`,
  `  // about a`,
  `  "a": 1, // one`,
  `  "b": { "c": [1,2] }, /* two */`,
  `  "d": {`,
  `    "e": true // yes`,
  `  } // last`,
  `}`,
  ``,
)

describe("a patch leaves comments and layout alone", () => {
  it.each<[string, object, string, string]>([
    ["changes a leaf", { b: { c: "x" } }, `{ "c": [1,2] }`, `{ "c": "x" }`],
    ["replaces a value by an object", { a: { z: 1 } }, `"a": 1,`, lines(`"a": {`, `    "z": 1`, `  },`)],
    [
      "adds behind the last property's comment",
      { n: { m: [] } },
      `  } // last`,
      lines(`  }, // last`, `  "n": {`, `    "m": []`, `  }`),
    ],
    ["adds inside an object", { d: { f: 2 } }, `true // yes`, lines(`true, // yes`, `    "f": 2`)],
    ["removes the first property", { a: undefined }, `"a": 1, // one`, `// one`],
    ["removes a property between others", { b: undefined }, `"b": { "c": [1,2] }, /* two */`, `/* two */`],
    [
      "removes the last property",
      { d: undefined },
      lines(`}, /* two */`, `  "d": {`, `    "e": true // yes`, `  } // last`),
      lines(`} /* two */`, `  // last`),
    ],
    ["ignores what isn't there", { x: undefined, d: { y: undefined }, b: {} }, "", ""],
  ])("%s", (_, patch, before, after) => {
    assert.include(file, before)
    assert.strictEqual(patchJsonc(file, patch), file.replace(before, after))
  })

  it.each([
    [`{ "a": 1, "b": 2 }`, { a: undefined, c: 3 }, `{ "b": 2, "c": 3 }`],
    [`{\n  "a": 1,\n}`, { b: 2 }, `{\n  "a": 1,\n  "b": 2,\n}`],
    [`{\n  // nothing yet\n}`, { b: 2 }, `{\n  // nothing yet\n  "b": 2\n}`],
    [`{\n  "a": 1,\n  "b": 2\n}`, { b: undefined }, `{\n  "a": 1\n}`],
    [`{ "a": [["b", 1]] }`, { a: { b: undefined } }, `{ "a": [["b", 1]] }`],
    [`{ "a": 1, "a": 2 }`, { a: 3 }, `{ "a": 1, "a": 3 }`],
    [``, { a: 1 }, `{\n  "a": 1\n}`],
  ])("%j with %j", (text, patch, expected) => {
    assert.strictEqual(patchJsonc(text, patch), expected)
  })
})
