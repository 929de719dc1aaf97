/*
 * Builds projects from SVG strings and sends them through the pack's quality check and then its
 * PPTX export. For sound pages both must report the same source digest, and the finished deck is
 * counted again by inspectPptx, which doesn't rely on the export's report. For a broken page both
 * must name the page, and the export must leave nothing in the staging folder.
 */
import { readdirSync } from "node:fs"
import { join, resolve } from "node:path"
import { describe, expect, it } from "vitest"
import { SKILL_PACK_VERSION } from "../skillPack/describeSkillPack.ts"
import { projectWithPack } from "../testing/projectWithPack.ts"
import { inspectPptx } from "./inspectPptx.ts"
import { runRuntimePptxExport } from "./runRuntimePptxExport.ts"
import { runRuntimeQualityCheck } from "./runRuntimeQualityCheck.ts"

/** The real skill pack at work on real pages, as the application uses it. */

const skillPacks = resolve(import.meta.dirname, "../../../runtime/daz-urezid")
/**
 * Follows SKILL_PACK_VERSION, so the pack of a new version has to lie in its folder before these
 * tests can pass.
 */
const skillRoot = join(skillPacks, SKILL_PACK_VERSION, "skills", "daz-urezid")

/**
 * The title goes in unescaped, so an ampersand has to be written as &amp;. The entity reference of
 * the bomb depends on this too.
 */
const page = (
  title: string,
) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" data-pptx-page-role="content">
  <rect width="1280" height="720" fill="#FFFFFF"/>
  <g id="title" data-pptx-bounds="80 60 1120 80">
    <text x="80" y="110" font-family="Arial" font-size="40" fill="#111111">${title}</text>
  </g>
</svg>`

/** Grows to 20 GB when its entities are read. */
const bomb = () => {
  // Each entity repeats the one before it a hundred times: a has 200 characters, b 20,000, c 2
  // million, d 200 million and e 20 billion. The file itself stays at about two thousand.
  const entities = ["ha", "&a;", "&b;", "&c;", "&d;"].map(
    (part, index) => `<!ENTITY ${"abcde"[index]} "${part.repeat(100)}">`,
  )
  return `<!DOCTYPE svg [${entities.join("")}]>${page("&e;")}`
}

const project = (pages: Readonly<Record<string, string>>) => {
  const files = Object.entries(pages).map(([name, svg]) => [`svg_output/${name}`, svg])
  const { task, ...rest } = projectWithPack({}, Object.fromEntries(files))
  const names = Object.keys(pages)
  // Only the project comes from projectWithPack; its pack, for which no scripts are given, is
  // replaced by the real one.
  const realTask = { ...task, runtime: { skillRoot } }
  return {
    ...rest,
    check: () => runRuntimeQualityCheck({ ...realTask, canvasFormat: "ppt169", expectedFiles: names }),
    // The expected count comes from the same pages as the files, so a page that gets lost on the
    // way can't go unnoticed.
    export: () => runRuntimePptxExport({ ...realTask, version: 1, expectedPageCount: names.length }),
  }
}

describe("the skill pack", () => {
  it("makes of checked pages a deck with the same fingerprint", async () => {
    using deck = project({ "01_cover.svg": page("Board meeting"), "02_content.svg": page("第二季度 &amp; outlook") })
    const quality = await deck.check()
    expect(quality).toMatchObject({ passed: true, checkedPages: 2, issues: [] })
    const artifact = await deck.export()
    // Equal digests tie the deck to exactly the pages that were checked.
    expect(artifact).toMatchObject({ pageCount: 2, postflightStatus: "passed", sourceDigest: quality.sourceDigest })
    expect(await inspectPptx(join(deck.path, artifact.stagedPptxPath))).toEqual({ slideCount: 2 })
  })

  it.each([
    ["cut off", page("Board meeting").slice(0, 200)],
    ["a bomb", bomb()],
  ])("reports a page that is %s, and makes no deck of it", async (_what, broken) => {
    // The first page is sound, so the single issue has to point at the second, while both still
    // count as checked.
    using deck = project({ "01_cover.svg": page("Board meeting"), "02_content.svg": broken })
    expect(await deck.check()).toMatchObject({
      passed: false,
      checkedPages: 2,
      issues: [{ severity: "error", file: "02_content.svg" }],
    })
    // The dot matches no line break, so the reason has to fit on one line of at most 200
    // characters.
    await expect(deck.export()).rejects.toMatchObject({
      code: "EXPORT_FAILED",
      message: expect.stringMatching(/^DAZ Urezid export failed: 02_content.svg: .{1,200}$/),
    })
    // The folder must exist and be empty, as readdirSync would throw without it.
    expect(readdirSync(join(deck.path, ".workflow-staging"))).toEqual([])
  })
})
