import { flush } from "solid-js"
import type { JSX } from "@solidjs/web"
import { cleanup, configure, fireEvent, render, screen, waitFor } from "@solidjs/testing-library"
import { vi } from "vitest"
import { createVanteloTranslator } from "../localisation/VanteloTranslator.ts"
import { createExampleBridge, type ExampleWorld } from "./exampleBridge.ts"

configure({
  // Else each failure prints the whole page, which begins with a hundred icons.
  getElementError: (message) => new Error(message?.split("\n")[0]),
  // Working out what is visible takes most of the time of a test.
  defaultHidden: true,
})

const media = new Map<string, EventTarget & { matches: boolean }>()

const mediaOf = (condition: string) => {
  const known = media.get(condition) ?? Object.assign(new EventTarget(), { matches: false })
  media.set(condition, known)
  return known
}

/** What the system and the window report, such as "(prefers-color-scheme: dark)"; a change reaches the page as an event. */
export const reportMedia = (condition: string, matches: boolean) => {
  const list = mediaOf(condition)
  list.matches = matches
  list.dispatchEvent(Object.assign(new Event("change"), { matches }))
  flush()
}

/** The English texts, in which tests look for what they need. */
export const t = createVanteloTranslator("en")

/** Lets everything that has been answered reach the page. */
export const settled = async () => {
  await new Promise((next) => setTimeout(next))
  flush()
}

/** Shows something as a window would, with an example application behind it. */
export const openPage = (
  content: (api: ReturnType<typeof createExampleBridge>) => JSX.Element,
  world: Partial<ExampleWorld> = {},
) => {
  cleanup()
  vi.stubGlobal("matchMedia", mediaOf)
  // The simulated page lays nothing out and knows no modal dialogs.
  Element.prototype.checkVisibility = () => true
  Element.prototype.scrollIntoView = () => {}
  HTMLDialogElement.prototype.showModal = function showModal() {
    this.open = true
  }
  HTMLDialogElement.prototype.close = function close() {
    this.open = false
  }
  const api = createExampleBridge(world)
  vi.stubGlobal("api", api)
  render(() => content(api))
  flush()
  return api
}

export const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>("button", { name })

export const press = async (name: string | RegExp, role: "button" | "tab" | "menuitem" = "button") => {
  fireEvent.click(await screen.findByRole(role, { name }))
  await settled()
}

export const enter = async (label: string, value: string | number) => {
  fireEvent.input(screen.getByLabelText(label), { target: { value: String(value) } })
  await settled()
}

/** Waits until the page holds a text. */
export const see = (text: string | RegExp) => waitFor(() => screen.getByText(text))

/** An answer that comes when the test says so. */
export const later = <Value,>() => {
  let answer!: (value: Value) => void
  let refuse!: (error: Error) => void
  const promise = new Promise<Value>((resolve, reject) => {
    answer = resolve
    refuse = reject
  })
  return { promise, answer, refuse }
}
