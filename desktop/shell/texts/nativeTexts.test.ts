/*
 * Checks the path of native texts from a page's message to a shown text: which values pass as a
 * bundle, when a new bundle counts as a change, and how placeholders are filled in.
 */
import { DESKTOP_NATIVE_ENGLISH } from "@vantelo/contracts/desktopNativeTexts"
import { afterEach, expect, it } from "vitest"
import { parseDesktopNativeBundle } from "./DesktopNativeBundle.ts"
import { nativeT, setNativeTranslations } from "./nativeT.ts"

const english = { locale: "en", messages: DESKTOP_NATIVE_ENGLISH } as const
const ready = "desktop.updater.dialog.ready.message"

// The current texts are state of the module and would otherwise leak from one test into the next.
afterEach(() => void setNativeTranslations(english))

it("placeholders are filled in when a text is shown", () => {
  const german = {
    locale: "de",
    messages: { ...DESKTOP_NATIVE_ENGLISH, [ready]: "{{version}} ist da, {{name}}" },
  } as const
  expect(setNativeTranslations(german)).toBe(true)
  // A new object with equal texts is no change, as texts are compared one by one.
  expect(setNativeTranslations({ ...german, messages: { ...german.messages } })).toBe(false)
  expect(nativeT(ready)).toBe("{{version}} ist da, {{name}}")
  // Zero is a value like others and is filled in, while `name` has no parameter and keeps its
  // placeholder.
  expect(nativeT(ready, { version: 0 })).toBe("0 ist da, {{name}}")
  expect(setNativeTranslations(english)).toBe(true)
})

/**
 * One text short. With `other` added the count is right again, so that case can fail only on the
 * missing key.
 */
const { "desktop.menu.app": _app, ...incomplete } = DESKTOP_NATIVE_ENGLISH
const cyclic: Record<string, unknown> = { ...english }
cyclic["self"] = cyclic

it.each([
  ["a complete bundle", english, true],
  ["another field", { ...english, note: "" }, true],
  ["an unknown language", { ...english, locale: "en-US" }, false],
  ["a text too few", { ...english, messages: incomplete }, false],
  ["a text too many", { ...english, messages: { ...DESKTOP_NATIVE_ENGLISH, other: "" } }, false],
  ["a text under another key", { ...english, messages: { ...incomplete, other: "" } }, false],
  ["a number", { ...english, messages: { ...DESKTOP_NATIVE_ENGLISH, "desktop.menu.app": 1 } }, false],
  ["64 KiB", { ...english, note: "x".repeat(64 * 1024) }, false],
  ["no JSON", cyclic, false],
  ["a list", [english], false],
  ["nothing", null, false],
])("a bundle with %s is taken: %#", (_what, value, isTaken) => {
  // `toBe` asks for the very same object, extra fields included.
  expect(parseDesktopNativeBundle(value)).toBe(isTaken ? value : undefined)
})
