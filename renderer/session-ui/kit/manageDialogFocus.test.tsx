import { createSignal, flush, onSettled, Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import { cleanup, fireEvent, render } from "@solidjs/testing-library"
import { beforeEach, expect, it, vi } from "vitest"
import { manageDialogFocus } from "./manageDialogFocus.ts"

beforeEach(() => {
  cleanup()
  // The simulated page lays nothing out. As in the browser, what lies in closed details has boxes, and isn't seen.
  vi.spyOn(Element.prototype, "getClientRects").mockReturnValue([{}] as never)
  Element.prototype.checkVisibility = function isSeen() {
    return this.closest("details:not([open]) > :not(summary)") === null
  }
})

function Dialog(props: { readonly children: JSX.Element }) {
  let dialog!: HTMLDivElement
  onSettled(() => manageDialogFocus(dialog))
  return (
    <div role="dialog" ref={dialog}>
      {props.children}
    </div>
  )
}

const open = async (content: () => JSX.Element) => {
  const [shown, setShown] = createSignal(false)
  const { container } = render(() => (
    <>
      <button type="button" id="opener" />
      <Show when={shown()}>
        <Dialog>{content()}</Dialog>
      </Show>
    </>
  ))
  const find = (selector: string) => container.querySelector<HTMLElement>(selector)!
  const show = async (now: boolean) => {
    setShown(now)
    flush()
    await Promise.resolve()
  }
  find("#opener").focus()
  await show(true)
  return { find, close: () => show(false) }
}
const tab = (shiftKey = false) => fireEvent.keyDown(document.activeElement!, { key: "Tab", shiftKey })
const focused = () => document.activeElement?.id

it("starts on the first control that can be reached, and lets Tab go round", async () => {
  const { find, close } = await open(() => (
    <>
      <button type="button" disabled />
      <button type="button" tabindex="-1" />
      <button type="button" aria-hidden="true" />
      <input id="first" />
      <a id="middle" href="#middle">
        more
      </a>
      <details>
        <summary id="last" />
        <button type="button" />
      </details>
      <button type="button" hidden />
    </>
  ))
  expect(focused()).toBe("first")
  expect(tab()).toBe(true)
  tab(true)
  expect(focused()).toBe("last")
  tab()
  expect(focused()).toBe("first")

  find("#opener").focus()
  expect(focused()).toBe("first")
  await close()
  expect(focused()).toBe("opener")
})

it("holds the focus itself when it has no control", async () => {
  const { find } = await open(() => <p>Please wait</p>)
  expect(document.activeElement).toBe(find("[role=dialog]"))
  expect(tab()).toBe(false)
  expect(tab(true)).toBe(false)
  expect(document.activeElement).toBe(find("[role=dialog]"))
})
