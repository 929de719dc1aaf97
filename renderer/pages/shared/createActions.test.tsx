import { render } from "@solidjs/testing-library"
import { expect, it, vi } from "vitest"
import { later, settled } from "../../testing/openPage.tsx"
import { createActions, type Actions } from "./createActions.ts"

it("runs one action at a time, whatever is clicked, and gives the focus back to its button", async () => {
  let actions!: Actions<"save" | "remove">
  const answer = later<void>()
  const save = vi.fn(() => answer.promise)
  const remove = vi.fn(async () => {})
  const { container } = render(() => {
    actions = createActions()
    const press = actions.createAction("save", save)
    return <button type="button" disabled={actions.running() !== undefined} onClick={() => void press()} />
  })
  const button = container.querySelector("button")!
  button.focus()
  button.click()
  button.click()
  void actions.createAction("remove", remove)()
  await settled()
  expect([actions.running(), button.disabled]).toEqual(["save", true])
  button.blur()

  answer.answer()
  await settled()
  expect(save).toHaveBeenCalledOnce()
  expect(remove).not.toHaveBeenCalled()
  expect([actions.running(), document.activeElement]).toEqual([undefined, button])
})
