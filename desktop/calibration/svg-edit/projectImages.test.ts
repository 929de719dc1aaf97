import { symlinkSync, truncateSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import sharp from "sharp"
import { describe, expect, it } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { forLists, PreviewPictures } from "./PreviewPictures.ts"
import { inlineSvgProjectImages, MAX_INLINE_IMAGE_BYTES, MAX_PREVIEW_CHARS } from "./projectImages.ts"

const picture = Buffer.from("a picture")
const dataUri = `data:image/png;base64,${picture.toString("base64")}`

const projectWith = (files: Record<string, string | Uint8Array> = {}) =>
  temporaryFolder({ "project/svg_output/01.svg": "", "project/images/a.png": picture, ...files })

const inline = (folder: { readonly path: string }, svg: string, baseDir?: string) =>
  inlineSvgProjectImages({ projectRoot: join(folder.path, "project"), svg, ...(baseDir && { baseDir }) })

describe("a page's preview", () => {
  it("shows large photographs smaller and the right way up, others as they are", async () => {
    const noise = { width: 900, height: 600, channels: 3, noise: { type: "gaussian", mean: 128, sigma: 60 } } as const
    const photo = await sharp({ create: { ...noise, background: "red" } })
      .withMetadata({ orientation: 6 })
      .jpeg({ quality: 100 })
      .toBuffer()
    const broken = photo.subarray(0, 60_000)
    using folder = projectWith({ "project/images/photo.jpg": photo, "project/images/broken.jpg": broken })
    const svg = `<image href="../images/photo.jpg"/><image href="../images/broken.jpg"/><image href="../images/a.png"/>`
    const projectRoot = join(folder.path, "project")
    const shown = await inlineSvgProjectImages({ projectRoot, svg, pictures: new PreviewPictures(forLists) })
    const [small = "", ...others] = Array.from(shown.matchAll(/href="([^"]*)"/g), ([, uri]) => uri!)
    const { width, height } = await sharp(Buffer.from(small.split(",")[1]!, "base64")).metadata()
    expect([width, height]).toEqual([320, 480])
    expect(others).toEqual([`data:image/jpeg;base64,${broken.toString("base64")}`, dataUri])
  })

  it("brings the project's pictures along, and leaves the rest of the text as it is", async () => {
    using folder = projectWith({ "project/images/中 (1).PNG": picture })
    const page = (first: string, second: string, third: string) =>
      `<svg><a href="../images/a.png"/><image x="1" href="${first}"/><text>a.png</text>
       <IMAGE xlink:href = '${second}' href='${third}'></IMAGE></svg>`
    const svg = page("../images/a.png", "../images/%E4%B8%AD%20(1).PNG", "../images/a.png")
    expect(await inline(folder, svg)).toBe(page(dataUri, dataUri, dataUri))
    const fromRoot = `<image href="images/a.png"/>`
    expect(await inline(folder, fromRoot, join(folder.path, "project"))).toBe(`<image href="${dataUri}"/>`)
  })

  it.each([
    "https://example.com/a.png",
    "DATA:image/png;base64,AAAA",
    "#logo",
    "",
    "../images/missing.png",
    "../images/scan.tiff",
    "../images/empty.png",
    "../images/large.png",
    "../images/link.png",
    "../images/%E4.png",
    "../images/a.png%00",
    "..\\images\\a.png",
    "../../outside.png",
    "/etc/hosts.png",
  ])("keeps the reference %j", async (reference) => {
    using folder = projectWith({
      "outside.png": picture,
      "project/images/scan.tiff": picture,
      "project/images/empty.png": "",
      "project/images/large.png": "",
    })
    truncateSync(join(folder.path, "project/images/large.png"), MAX_INLINE_IMAGE_BYTES + 1)
    symlinkSync(join(folder.path, "outside.png"), join(folder.path, "project/images/link.png"))
    const svg = `<svg><image href="${reference}"/></svg>`
    expect(await inline(folder, svg)).toBe(svg)
  })

  it("never grows beyond its limit, and prefers no picture to another", async () => {
    using folder = projectWith({ "project/images/b.png": Buffer.alloc(3000) })
    const page = (small: string, length: number) => {
      const svg = `<svg><image href="../images/b.png"/><image href="${small}"/></svg>`
      return svg + " ".repeat(length - svg.length)
    }
    const length = MAX_PREVIEW_CHARS - 100
    const inlined = await inline(folder, page("../images/a.png", length))
    expect(inlined).toBe(page(dataUri, length + dataUri.length - "../images/a.png".length))
    const full = page("../images/a.png", MAX_PREVIEW_CHARS)
    expect(await inline(folder, full)).toBe(full)
  })

  it("is the page itself without a project folder, and takes no time over tags that never end", async () => {
    using folder = projectWith()
    const svg = `<image href="../images/a.png"/>`
    expect(await inline({ path: join(folder.path, "nowhere") }, svg)).toBe(svg)
    writeFileSync(join(folder.path, "project/images/c.png"), picture)
    const endless = "<image href=".repeat(500_000)
    expect(await inline(folder, endless)).toBe(endless)
  })
})
