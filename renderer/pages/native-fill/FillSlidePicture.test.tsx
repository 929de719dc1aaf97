import { render } from "@solidjs/testing-library"
import { fillSlidePictureSchema } from "@vantelo/contracts/fillPictures"
import { expect, it } from "vitest"
import { exampleNativeFillStates } from "../../testing/exampleNativeFill.ts"
import { FillSlidePicture } from "./FillSlidePicture.tsx"

it("draws each line as large as the one that stood there, and further ones as the last", () => {
  const { library } = exampleNativeFillStates().plan
  const slot = { ...library!.slides[0]!.slots[0]!, text: "91 %\nof all\nports" }
  const text = { id: slot.id, color: "#111111", fonts: [], isBold: false, align: "start", anchor: "start" }
  const picture = fillSlidePictureSchema.parse({
    sourceSlide: 1,
    accents: [],
    texts: [{ ...text, sizes: [88, 20] }],
    data: [],
    url: "data:image/svg+xml;base64,",
  })
  const source = { ...library!.slides[0]!, slots: [slot] }
  const { container } = render(() => <FillSlidePicture canvas={library!.canvas} source={source} picture={picture} />)
  const lines = [...container.querySelectorAll<HTMLElement>(".fill-paper__line")]
  expect(lines.map(({ textContent, dataset }) => [textContent, dataset["size"]])).toEqual([
    ["91 %", "88"],
    ["of all", "20"],
    ["ports", "20"],
  ])
})

it("draws gains above the line of a chart, and losses below it", () => {
  const { library } = exampleNativeFillStates().plan
  const source = library!.slides.find(({ charts }) => charts.length > 0)!
  const series = [{ name: "Result", values: [8, -4, null] }]
  const charts = [{ ...source.charts[0]!, categories: ["2024", "2025", "2026"], series }]
  const { container } = render(() => <FillSlidePicture canvas={library!.canvas} source={{ ...source, charts }} />)
  const bars = [...container.querySelectorAll(".fill-paper__chart rect")]
  expect(bars.map((bar) => ["y", "height"].map((name) => Number(bar.getAttribute(name))))).toEqual([
    [16, 120],
    [136, 60],
    [136, 0],
  ])
  expect(container.querySelector(".fill-paper__chart path")?.getAttribute("d")).toBe("M0 138h400")
})
