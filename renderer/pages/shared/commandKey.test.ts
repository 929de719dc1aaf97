import { expect, it } from "vitest"
import { commandLetter } from "./commandKey.ts"

it.each([
  ["Russian", "Т", "KeyN", "n"],
  ["Greek", "ζ", "KeyZ", "z"],
  ["French, where other letters lie there", "z", "KeyW", "z"],
  ["Dvorak, where a sign lies there", ";", "KeyZ", ";"],
  ["German, beside the letters", "Ö", "Semicolon", "ö"],
])("knows the letter of a shortcut on a keyboard that is %s", (_, key, code, letter) => {
  expect(commandLetter({ key, code })).toBe(letter)
})
