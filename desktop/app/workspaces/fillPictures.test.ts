import { expect, it } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { fillPictures } from "./fillPictures.ts"

const look = { accents: ["#4472C4"], data: [] }
const text = { id: "sp2", color: "#111111", isBold: false, align: "start", anchor: "center" }

it("brings the deck's pictures along with its slides, and nothing for a deck that was never drawn", async () => {
  using folder = temporaryFolder({
    "native_edit/pictures/looks.json": JSON.stringify([
      { ...look, sourceSlide: 3, texts: [{ ...text, fonts: ["Calibri"] }] },
    ]),
    "native_edit/pictures/svg/3.svg": `<svg xmlns="http://www.w3.org/2000/svg"><image href="../images/logo.gif"/><text>תל אביב.</text></svg>`,
    "native_edit/pictures/images/logo.gif": "GIF89a",
  })
  const [picture] = await fillPictures(folder.path)
  expect(picture!.texts[0]!.fonts).toEqual(["Calibri", "Carlito"])
  const svg = Buffer.from(picture!.url.split(",")[1]!, "base64").toString()
  expect(svg).toContain(`href="data:image/gif;base64,${Buffer.from("GIF89a").toString("base64")}"`)
  expect(svg).toContain("<text>\u2067תל אביב.")
  using other = temporaryFolder({})
  expect(await fillPictures(other.path)).toEqual([])
})
