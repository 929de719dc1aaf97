/*
 * Checks how secrets are blanked out of bytes, and which named values don't count as secrets.
 */
import { expect, it } from "vitest"
import { redactSecrets } from "./redactSecrets.ts"
import { secretsIn } from "./secretsIn.ts"

// The replacement contains `RED` itself, so the second case fails if blanked bytes are searched
// again for the same secret.
it.each([
  ["key=abc, abcabc", ["abc"], "key=[REDACTED], [REDACTED][REDACTED]"],
  ["the RED key", ["RED", "key"], "the [REDACTED] [REDACTED]"],
  ["Abc", ["abc", ""], "Abc"],
])("%j without %j", (text, secrets, expected) => {
  expect(Buffer.from(redactSecrets(Buffer.from(text), secrets)).toString()).toBe(expected)
})

it("words that only look like secrets stay readable", () => {
  // `TOKEN` has a telling name, but its value has 5 characters and 8 are needed.
  const environment = { PWD: "/home/ada/decks", KEYBOARD: "qwertz-layout", TOKEN: "short", COMPASS: "northwest" }
  expect(secretsIn({ ...environment, PAGER: "less -R", SITE: "https://example.com/a:b@c" })).toEqual([])
})
