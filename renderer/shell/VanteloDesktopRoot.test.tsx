import { flush } from "solid-js"
import { cleanup, fireEvent, render, screen } from "@solidjs/testing-library"
import { afterEach, beforeEach, expect, it, vi } from "vitest"
import { VanteloDesktopRoot } from "./VanteloDesktopRoot.tsx"

const dark = "(prefers-color-scheme: dark)"
const compact = "(max-width: 720px)"

const media = new Map<string, EventTarget & { matches: boolean }>()

/** What the system and the window report; a change reaches the page as an event. */
const report = (condition: string, matches: boolean) => {
  const list = media.get(condition)!
  list.matches = matches
  list.dispatchEvent(Object.assign(new Event("change"), { matches }))
  flush()
}

const open = () => {
  cleanup()
  render(() => <VanteloDesktopRoot />)
  flush()
}
const press = (name: string | RegExp) => {
  fireEvent.click(screen.getByRole("button", { name }))
  flush()
}
const theme = () => document.documentElement.dataset.theme
const sidebar = () => screen.getByRole("button", { name: /sidebar/ }).getAttribute("aria-expanded")

beforeEach(() => {
  localStorage.clear()
  for (const condition of [dark, compact]) media.set(condition, Object.assign(new EventTarget(), { matches: false }))
  vi.stubGlobal("matchMedia", (condition: string) => media.get(condition))
  vi.spyOn(navigator, "language", "get").mockReturnValue("en-GB")
  open()
})

afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it("follows the system's theme until the user chooses one, and remembers the choice", () => {
  expect(theme()).toBe("light")
  report(dark, true)
  expect(theme()).toBe("dark")

  press("Appearance: same as the system")
  expect(theme()).toBe("light")
  report(dark, false)
  report(dark, true)
  expect(theme()).toBe("light")
  open()
  expect(theme()).toBe("light")

  press("Appearance: light")
  press("Appearance: dark")
  expect(localStorage.getItem("vantelo.appearance")).toBe("system")
})

it("speaks the system's language until the user chooses one, and remembers the choice", () => {
  expect(document.documentElement.lang).toBe("en")
  press("简体中文")
  expect(document.documentElement.lang).toBe("zh-CN")
  screen.getByRole("button", { name: "收起侧栏" })
  open()
  screen.getByRole("button", { name: "收起侧栏" })

  localStorage.setItem("tessaret.global.dat:language", "not JSON")
  open()
  screen.getByRole("button", { name: "Collapse sidebar" })
})

it("remembers the sidebar of a wide window only", () => {
  press("Collapse sidebar")
  open()
  expect(sidebar()).toBe("false")
  press("Expand sidebar")
  expect(localStorage.getItem("vantelo.sidebar")).toBe("expanded")

  report(compact, true)
  expect(sidebar()).toBe("false")
  press("Expand sidebar")
  press("Collapse sidebar")
  expect(localStorage.getItem("vantelo.sidebar")).toBe("expanded")
  press("Expand sidebar")
  report(compact, false)
  expect(sidebar()).toBe("true")
  report(compact, true)
  expect(sidebar()).toBe("false")
})

it("works without a storage", () => {
  vi.spyOn(Storage.prototype, "getItem").mockImplementation(() => {
    throw new Error("denied")
  })
  vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new Error("denied")
  })
  open()
  press("Collapse sidebar")
  press("Appearance: same as the system")
  press("简体中文")
  expect([theme(), document.documentElement.lang]).toEqual(["dark", "zh-CN"])
})
