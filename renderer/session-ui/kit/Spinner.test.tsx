import { render } from "@solidjs/testing-library"
import { expect, it } from "vitest"
import { Spinner } from "./Spinner.tsx"
import { SessionProgressIndicatorV2 } from "./v2/SessionProgressIndicatorV2.tsx"

it("lets twelve squares twinkle, in step with every other spinner", () => {
  const { container } = render(() => (
    <>
      <Spinner />
      <Spinner />
    </>
  ))
  const [one, other] = [...container.querySelectorAll("svg")].map((svg) =>
    [...svg.querySelectorAll("rect")].map((square) => square.getAttribute("style")!),
  )
  expect(one).toEqual(other)
  expect(one!.filter((style) => style.includes("animation"))).toHaveLength(12)
  expect([0, 3, 12, 15].map((corner) => one![corner])).toEqual(Array(4).fill("opacity: 0;"))
})

it("draws its dots on the same grid at any size", () => {
  const { container } = render(() => <SessionProgressIndicatorV2 width={32} height={32} />)
  const placeOf = (index: number) => {
    const dot = container.querySelector(`[data-dot="${index}"]`)!
    return [dot.getAttribute("x"), dot.getAttribute("y")]
  }
  expect([0, 6, 24].map(placeOf)).toEqual([
    ["1.5", "1.5"],
    ["4.5", "4.5"],
    ["13.5", "13.5"],
  ])
})
