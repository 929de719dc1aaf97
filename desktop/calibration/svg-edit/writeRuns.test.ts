import { describe, expect, it } from "vitest"
import { parseSvg, withDescendants } from "../../runtime/svg/SvgDocument.ts"
import { textsIn } from "./textLines.ts"
import { writeRuns } from "./writeRuns.ts"
import { XmlSvgEditTransformer } from "./XmlSvgEditTransformer.ts"

const page = (text: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">${text}</svg>`

it("takes the words between two emoji away and leaves the second whole, also where their looks differ", () => {
  const [, text] = withDescendants(parseSvg(page("<text><tspan>Plan 👍</tspan> or 👎 now</text>")).documentElement!)
  const runs = textsIn(text!)
  writeRuns(runs, "Plan 👎 now")
  expect(runs.map(({ data }) => data)).toEqual(["Plan ", "👎 now"])
})

describe("words keep their looks while others around them change", () => {
  /** Bold words stand between asterisks, links in brackets. */
  const drawn = (lines: readonly string[]) =>
    lines.map((line, index) => {
      const runs = line
        .replaceAll(/\*(.+?)\*/g, '<tspan font-weight="700">$1</tspan>')
        .replaceAll(/\[(.+?)\]/g, '<a href="https://example.org">$1</a>')
      return `<tspan x="60" y="${100 + 30 * index}">${runs}</tspan>`
    })
  const seen = (svg: string) =>
    svg
      .replaceAll(/<tspan font-weight[^>]*>([^<]+?) *<\/tspan>/g, "*$1*")
      .replaceAll(/<a href[^>]*>([^<]+)<\/a>/g, "[$1]")
      .split(/(?=<tspan[^>]* y=)/)
      .slice(1)
      .map((line) => line.replaceAll(/<[^>]*>/g, ""))

  const list = ["• *Revenue* grew by *12 %* in Berlin", "• *Costs* fell, see [the report]", "• *Staff* stays at 140"]
  const chinese = ["• *收入*在柏林增长了*12%*", "• *成本*下降，见[报告]"]
  it.each([
    ["shortened", list, ["• *Revenue*: *12 %*", "• *Costs*: [the report]", "• *Staff*: 140"]],
    ["replaced", list, ["• *Income* grew by *15 %* in Hamburg", "• *Costs* fell, see [our report]", "• *Team* stays"]],
    ["with a line less and another changed", list, ["• *Revenue* grew by *12 %* in Berlin", "• *Staff* is larger"]],
    ["with a line more", list, ["• *Revenue* grew", "• A new one", "• *Costs* fell", "• *Staff* stays at 140"]],
    ["in another order", list, list.toReversed()],
    ["with other names", ["• *Anna Keller*, CEO", "• *Kai Lu*, CFO"], ["• *Tom Berg*, CFO", "• *Ina Ito*, CTO"]],
    ["without its first word", ["*Note:* this matters"], ["This matters"]],
    [
      "with hardly a word left",
      ["*12 %* more ships in Rome", "Call [Kai Lu] in Rome"],
      ["*9 %* larger containers in Hamburg", "Call [Eva Maria Berg] in Amsterdam"],
    ],
    ["with a loss in the place of a gain", ["Profit: *12 %* in Rome"], ["Profit: *-5 %* in Rome"]],
    ["in Chinese", chinese, ["• *收入*增长*15%*", "• *成本*下降不大，见新[报告]"]],
  ])("%s", (_, before, after) => {
    const value = after.join("\n").replaceAll(/[*[\]]/g, "")
    const text = page(`<text id="t" font-size="20">${drawn(before).join("")}</text>`)
    const { svg } = new XmlSvgEditTransformer().apply(text, [{ type: "set-text", elementId: "t", value }])
    expect(seen(svg)).toEqual(after)
  })

  it.each([
    ["Led by *Anna Keller* since 2020", "Anna Keller", "Tom Berg", "Led by *Tom Berg* since 2020"],
    ["good *good* work", "good", "good and good", "good and good *good* work"],
  ])("in %j, also when others are typed letter by letter", (before, selected, typed, after) => {
    const words = before.replaceAll("*", "")
    const commands = Array.from(typed, (_, index) => ({
      type: "set-text" as const,
      elementId: "t",
      value: words.replace(selected, typed.slice(0, index + 1)),
    }))
    const text = page(`<text id="t" font-size="20">${drawn([before]).join("")}</text>`)
    const transformer = new XmlSvgEditTransformer()
    const written = commands.reduce((svg, command) => transformer.apply(svg, [command]).svg, text)
    expect(seen(written).map((line) => line.replaceAll(/ +/g, " "))).toEqual([after])
  })
})
