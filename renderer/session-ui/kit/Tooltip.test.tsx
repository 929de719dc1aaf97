import { flush } from "solid-js"
import { cleanup, fireEvent, render } from "@solidjs/testing-library"
import { afterEach, beforeEach, expect, it, vi } from "vitest"
import { Tooltip, TooltipV2 } from "./Tooltip.tsx"

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

const label = () => document.querySelector("[data-component^=tooltip][role=tooltip]")
const pass = async (milliseconds: number) => {
  await vi.advanceTimersByTimeAsync(milliseconds)
  flush()
}
const open = () => {
  const { container } = render(() => (
    <Tooltip value="Copy" placement="top">
      <button type="button" />
    </Tooltip>
  ))
  flush()
  const trigger = container.querySelector<HTMLElement>("[data-component=tooltip-trigger]")!
  return { trigger, button: container.querySelector("button")! }
}

it("names its trigger after a moment, is gone as soon as the pointer is or presses, and comes again with the next", async () => {
  const { trigger, button } = open()
  fireEvent.pointerEnter(trigger)
  await pass(399)
  expect(label()).toBeNull()
  await pass(1)
  expect(label()!.textContent).toBe("Copy")
  fireEvent.pointerLeave(trigger)
  await pass(0)
  expect(label()).toBeNull()

  fireEvent.pointerEnter(trigger)
  await pass(400)
  fireEvent.pointerDown(button)
  await pass(0)
  expect(label()).toBeNull()

  fireEvent.pointerLeave(trigger)
  fireEvent.pointerEnter(trigger)
  await pass(400)
  expect(label()).not.toBeNull()
})

it("stays away from what a press has opened, until pointer and focus have left", async () => {
  const { trigger, button } = open()
  fireEvent.pointerDown(button)
  fireEvent.pointerEnter(trigger)
  await pass(1000)
  expect(label()).toBeNull()

  button.setAttribute("aria-expanded", "true")
  await pass(0)
  fireEvent.pointerLeave(trigger)
  fireEvent.pointerEnter(trigger)
  await pass(1000)
  expect(label()).toBeNull()

  button.setAttribute("aria-expanded", "false")
  await pass(0)
  fireEvent.pointerLeave(trigger)
  fireEvent.pointerEnter(trigger)
  await pass(1000)
  expect(label()).not.toBeNull()
})

it("can be shown all the time or not at all, and takes the theme of its surroundings", async () => {
  render(() => (
    <div data-theme="dark">
      <TooltipV2 value="Always" forceOpen>
        <i />
      </TooltipV2>
      <Tooltip value="Never" inactive>
        <b />
      </Tooltip>
    </div>
  ))
  await pass(0)
  expect([label()!.textContent, (label() as HTMLElement).dataset["theme"]]).toEqual(["Always", "dark"])
  expect(document.querySelector("b")!.parentElement!.dataset["theme"]).toBe("dark")
})
