import { createSignal, flush } from "solid-js"
import { render } from "@solidjs/testing-library"
import { expect, it } from "vitest"
import { Icon, type IconName, type IconSize } from "./Icon.tsx"
import { IconButton } from "./IconButton.tsx"
import { Icon as IconV2, type IconName as IconNameV2 } from "./v2/Icon.tsx"

const drawnSymbol = (container: Element) => {
  const href = container.querySelector("use")!.getAttribute("href")!
  return document.querySelector(href)
}

it("draws its symbol, and follows changes of name, size and classes", () => {
  const [name, setName] = createSignal<IconName>("chevron-left")
  const [size, setSize] = createSignal<IconSize | undefined>(undefined)
  const [open, setOpen] = createSignal(false)
  const { container } = render(() => (
    <Icon name={name()} size={size()} class="mark" classList={{ open: open() }} stroke-width="1.5" />
  ))
  const box = container.querySelector<HTMLElement>('[data-component="icon"]')!
  const svg = container.querySelector('[data-slot="icon-svg"]')!
  const look = () => [{ ...box.dataset }, svg.getAttribute("viewBox"), svg.getAttribute("class")]

  expect(look()).toEqual([{ component: "icon", size: "normal", directional: "true" }, "0 0 20 20", "mark"])
  expect(svg.getAttribute("stroke-width")).toBe("1.5")
  expect(drawnSymbol(container)).not.toBeNull()

  setName("magnifying-glass")
  setSize("small")
  setOpen(true)
  flush()
  expect(look()).toEqual([{ component: "icon", size: "small" }, "0 0 16 16", "mark open"])
  expect(drawnSymbol(container)).not.toBeNull()
})

it("is an empty box for a name without a drawing", () => {
  const { container } = render(() => <Icon name={"unheard-of" as IconName} />)
  expect(drawnSymbol(container)).toBeNull()
  expect(container.querySelector("svg")!.getAttribute("viewBox")).toBe("0 0 20 20")
})

it.each([
  [undefined, undefined, "small"],
  ["small", undefined, "small"],
  ["large", undefined, "normal"],
  ["large", "medium", "medium"],
] as const)("a button of size %s with icon size %s holds a %s icon", (size, iconSize, expected) => {
  const { getByRole } = render(() => <IconButton icon="copy" size={size} iconSize={iconSize} aria-label="Copy" />)
  const button = getByRole("button", { name: "Copy" })
  expect(button.querySelector<HTMLElement>('[data-component="icon"]')!.dataset.size).toBe(expected)
})

it.each([
  ["close", "small", "0 0 20 20", "close", "14"],
  ["check", undefined, "0 0 16 16", "check", "16"],
  ["toString", "large", "0 0 16 16", "plus", "20"],
] as const)("the newer set draws %s at size %s", (name, size, viewBox, drawn, pixels) => {
  const { container } = render(() => <IconV2 name={name as IconNameV2} size={size} data-copy-icon="" />)
  const svg = container.querySelector("svg")!
  expect([svg.getAttribute("viewBox"), svg.getAttribute("width"), svg.hasAttribute("data-copy-icon")]).toEqual([
    viewBox,
    pixels,
    true,
  ])
  expect(drawnSymbol(container)?.id).toBe(`tessaret-v2-icon-${drawn}`)
})
