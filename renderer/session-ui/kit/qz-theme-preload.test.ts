import { afterEach, expect, it, vi } from "vitest"
import script from "../../public/qz-theme-preload.js?raw"

const root = document.documentElement

/** Loads the page anew with what the storage holds, and tells what the script made of it. */
const start = (stored: Record<string, string>, systemPrefersDark = false) => {
  localStorage.clear()
  for (const [key, text] of Object.entries(stored)) localStorage.setItem(key, text)
  vi.stubGlobal("matchMedia", () => ({ matches: systemPrefersDark }))
  new Function(script)()
  return [root.dataset.theme, root.dataset.colorScheme, root.style.backgroundColor]
}

const light = "rgb(250, 250, 250)"
const dark = "rgb(8, 8, 8)"
const injected = () => document.getElementById("qz-theme-preload")

afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
  document.head.replaceChildren()
})

it.each([
  ["nothing, light system", {}, false, ["qz-2", "light", light]],
  ["nothing, dark system", {}, true, ["qz-2", "dark", dark]],
  ["empty texts", { "tessaret-theme-id": "", "tessaret-color-scheme": "" }, true, ["qz-2", "dark", dark]],
  ["light against a dark system", { "tessaret-color-scheme": "light" }, true, ["qz-2", "light", light]],
  ["dark against a light system", { "tessaret-color-scheme": "dark" }, false, ["qz-2", "dark", dark]],
  ["an unknown scheme", { "tessaret-color-scheme": "sepia" }, true, ["qz-2", "light", light]],
])("takes theme and background from the storage: %s", (_, stored, systemPrefersDark, expected) => {
  expect(start(stored, systemPrefersDark)).toEqual(expected)
  expect({ ...localStorage }).toEqual(stored)
  expect(injected()).toBeNull()
})

it("replaces the former built-in theme and forgets its cached styles", () => {
  const cached = { "tessaret-theme-css-light": "--a:1", "tessaret-theme-css-dark": "--a:2" }
  expect(start({ "tessaret-theme-id": "qz-1", ...cached })).toEqual(["qz-2", "light", light])
  expect({ ...localStorage }).toEqual({ "tessaret-theme-id": "qz-2" })
  expect(injected()).toBeNull()
})

it("draws another theme from the styles cached for the mode, and does without where there are none", () => {
  const stored = { "tessaret-theme-id": "fjord", "tessaret-theme-css-dark": "--text-base:#abc" }
  expect(start(stored)).toEqual(["fjord", "light", light])
  expect(injected()).toBeNull()

  expect(start(stored, true)).toEqual(["fjord", "dark", dark])
  expect(injected()?.textContent).toBe(":root{color-scheme:dark;--text-mix-blend-mode:plus-lighter;--text-base:#abc}")
})

it("colours the window's frame through the first theme-color of the page", () => {
  document.head.innerHTML = '<meta name="theme-color" content="#F8F7F7"><meta name="theme-color" content="red">'
  start({}, true)
  expect([...document.querySelectorAll("meta")].map((meta) => meta.content)).toEqual(["#080808", "red"])
})
