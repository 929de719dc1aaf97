/*
 * Tests the comparison of a generated page with the templates installed in its project, and the
 * finders of colours, fonts and pictures under it. Several cases run through scopesOf, which lays
 * out a temporary project, runs the check and keeps the scope of each issue. The table at the end
 * calls the finders directly.
 */
import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { type Files, temporaryFolder } from "../../testing/temporaryFolder.ts"
import { checkInstalledTemplateFidelity } from "./checkInstalledTemplateFidelity.ts"
import { colorsOf, fonts, picturesOf } from "./templateTraits.ts"

/**
 * The logo stands outside the placeholder and is a fixed picture; sample.png fills a placeholder,
 * so a page that shows it alone still lacks the logo.
 */
const template = {
  "templates/design_spec.deck.sea.md": "# Sea\nMain colour #0A3D62, grey #808080.\nFont: Microsoft YaHei, sans-serif",
  "templates/pages/02_Content.svg": `<svg><text fill="#0A3D62" font-family="Microsoft YaHei">A</text>
    <image href="../images/logo.png"/>
    <g data-pptx-placeholder="picture"><g/><image href="../images/sample.png"/></g></svg>`,
}

const page = (content: string, role = "content") => `<svg data-pptx-page-role='${role}'>${content}</svg>`
/**
 * Lower-case colours, quoted font names and another folder before logo.png must not count as
 * differences.
 */
const faithful = `<text fill="#0a3d62" font-family="'Microsoft YaHei', Arial">A</text><image xlink:href="images/logo.png"/>`

const scopesOf = async (svg: string, files: Files = template) => {
  using project = temporaryFolder({ "project.json": "{}", "templates/.keep": "", ...files })
  // Awaited here because the folder is disposed of as soon as the function returns.
  return (await checkInstalledTemplateFidelity(project.path, svg)).map(({ scope }) => scope)
}

describe("a page of a project with a template", () => {
  // A role without a template page, or no role at all, leaves colour as the one thing checked.
  it.each<[string, string, readonly string[]]>([
    ["that keeps to it", page(faithful), []],
    [
      "that keeps nothing",
      page('<text fill="#FF0000" font-family="Arial"/><image href="../images/sample.png"/>'),
      ["template-color", "template-font", "template-fixed-asset"],
    ],
    ["of a role that the template lacks", page("", "ending"), ["template-color"]],
    ["without a role", "<svg/>", ["template-color"]],
  ])("%s", async (_what, svg, scopes) => {
    expect(await scopesOf(svg)).toEqual(scopes)
  })

  it("may be as plain as one of the template's own", async () => {
    // The second page of this role has none of the template's traits, so the same lack is not held
    // against the new page.
    const plain = '<svg><text fill="#000000" font-family="Arial">A</text></svg>'
    expect(await scopesOf(page(plain), { ...template, "templates/pages/03_content.svg": plain })).toEqual([])
  })

  it("is told what it can use", async () => {
    using project = temporaryFolder({ "project.json": "{}", ...template })
    expect(await checkInstalledTemplateFidelity(project.path, "<svg/>")).toEqual([
      {
        severity: "error",
        scope: "template-color",
        message: "当前页未使用模板主色（可用：#0A3D62）；请沿用模板配色后重新保存。",
      },
    ])
  })

  it("is free where no template is installed, only kept", async () => {
    expect(await scopesOf(page(""), {})).toEqual([])
    const kept = "templates/cache/selected-workspace/templates/design_spec.deck.sea.md"
    expect(await scopesOf(page(""), { [kept]: "#0A3D62" })).toEqual([])
  })

  it("is not compared with files that lie elsewhere", async () => {
    using project = temporaryFolder({ "project.json": "{}", "templates/a/b/c/.keep": "", secret: "" })
    // Folder c lies one level below the deepest that is read, so its link goes unnoticed; the one
    // in b is met and refused.
    symlinkSync(join(project.path, "secret"), join(project.path, "templates/a/b/c/deep.svg"))
    expect(await checkInstalledTemplateFidelity(project.path, page(""))).toEqual([])
    symlinkSync(join(project.path, "secret"), join(project.path, "templates/a/b/near.svg"))
    await expect(checkInstalledTemplateFidelity(project.path, page(""))).rejects.toThrow("must be real files")
  })
})

// Results are compared in the order found. The grey #eee is expected to be left out, an alpha of
// FF is cut off, and pictures are known by file name.
it.each([
  [
    "colours in any notation, but no ids",
    'fill="#f00" #0A3D62FF rgb(0, 128, 255) url(#fade) href="#bad" #eee #FACADE-x #12345',
    colorsOf,
    ["#FF0000", "#0A3D62", "#0080FF"],
  ],
  [
    "fonts in attributes, styles and prose",
    `font-family="&quot;Microsoft YaHei&quot;, Arial" x="1" style="font-family:Inter" style='font-family: "A B",serif;'
Fonts: "Georgia, SimSun" font-size: 12px`,
    fonts,
    ["microsoft yahei", "arial", "inter", "a b", "georgia", "simsun"],
  ],
  [
    "pictures in files",
    '<image href="data:image/png;base64,AA/b.png"/><image x="1" href=\'a/b.png\'/>',
    picturesOf,
    ["b.png"],
  ],
] as const)("finds %s", (_what, text, find, found) => {
  expect([...find(text)]).toEqual(found)
})
