import { createSignal, flush } from "solid-js"
import { cleanup, render } from "@solidjs/testing-library"
import { afterEach, expect, it, vi } from "vitest"
import { Card } from "./Card.tsx"
import { Checkbox } from "./Checkbox.tsx"
import { FileIcon } from "./FileIcon.tsx"
import { TextShimmer } from "./TextShimmer.tsx"

afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

it("the light on a text goes on until it has faded, and stays for who begins anew before that", () => {
  vi.useFakeTimers()
  const [active, setActive] = createSignal(true)
  const { container } = render(() => <TextShimmer text="Read" active={active()} />)
  const states = () => [
    container.querySelector<HTMLElement>("[data-component=text-shimmer]")!.dataset["active"],
    container.querySelector<HTMLElement>("[data-run]")!.dataset["run"],
  ]
  const change = (wanted: boolean, milliseconds: number) => {
    setActive(wanted)
    flush()
    vi.advanceTimersByTime(milliseconds)
    flush()
    return states()
  }
  flush()
  expect(states()).toEqual(["true", "true"])
  expect(change(false, 219)).toEqual(["false", "true"])
  expect(change(true, 500)).toEqual(["true", "true"])
  expect(change(false, 220)).toEqual(["false", "false"])
})

it("a card takes the accent of its variant beside its own style", () => {
  const text = "color: red"
  const { container } = render(() => [
    <Card variant="error" style={text} />,
    <Card variant="success" style={{ "--card-accent": "blue" }} />,
    <Card variant="constructor" style={{ color: "red" }} />,
  ])
  const styles = [...container.querySelectorAll<HTMLElement>("[data-component=card]")].map((card) => [
    card.style.color,
    card.style.getPropertyValue("--card-accent"),
  ])
  expect(styles).toEqual([
    ["red", "var(--v2-state-fg-danger)"],
    ["", "var(--icon-success-active)"],
    ["red", ""],
  ])
})

it("a checkbox tells its label and state", () => {
  const { getByRole, container } = render(() => (
    <Checkbox checked readOnly hideLabel>
      Write tests
    </Checkbox>
  ))
  expect(getByRole("checkbox", { name: "Write tests" })).toHaveProperty("checked", true)
  expect(container.querySelector("[data-component=checkbox]")!.hasAttribute("data-checked")).toBe(true)
  expect(container.querySelector("[data-slot=checkbox-checkbox-label]")!.className).toBe("sr-only")
})

it("file icons in one colour have masks of their own", () => {
  const node = { path: "a.ts", type: "file" } as const
  const { container } = render(() => [<FileIcon node={node} mono />, <FileIcon node={node} mono />])
  const masks = [...container.querySelectorAll("mask")].map(({ id }) => id)
  expect(new Set(masks).size).toBe(2)
  expect(container.querySelector("rect")!.getAttribute("mask")).toBe(`url(#${masks[0]})`)
  expect(container.querySelector("use")!.getAttribute("href")).toMatch(/\.svg#Typescript$/)
})
