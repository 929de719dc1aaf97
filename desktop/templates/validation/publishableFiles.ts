import { readFile } from "node:fs/promises"
import { basename, extname, join } from "node:path"
import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import { filesOf } from "../../runtime/trees/walkTree.ts"
import { canvasFormatOf } from "../catalog/TemplateDesign.ts"
import { findOwnedFolder } from "../ownedFolder.ts"
import { blockedWordsIn, readContentPolicy } from "../source/contentPolicy.ts"

const published = ["templates", "images", "icons", "previews"]

const executable = new Set(
  [".exe .com .bat .cmd .ps1 .msi .scr .dll .so .dylib .app .sh .bash .zsh .command .js .mjs .cjs .ts .vbs .wsf .hta"]
    .concat(".jar .py .rb .pl .php .lnk .url .desktop .html .htm")
    .flatMap((list) => list.split(" ")),
)
const readable = new Set([".svg", ".md", ".txt", ".json", ".xml", ".css"])

const filesBelow = async (draft: string, folders: readonly string[]): Promise<readonly string[]> => {
  const found = folders.map(async (name) => {
    const folder = await findOwnedFolder(draft, name)
    if (!folder) return []
    return (await filesOf(folder, { title: "Template workspace" })).map((path) => join(folder, path))
  })
  return (await Promise.all(found)).flat()
}

/** Refuses a template with files that nobody should get from it. */
export const assertPublishable = async (draft: string, kind: TemplateAssetKind): Promise<void> => {
  const files = await filesBelow(draft, published)
  if (files.some((path) => executable.has(extname(path).toLowerCase()))) {
    throw new Error("Template workspace contains an executable file")
  }
  await assertSingleKind(draft, kind)
  await assertSourceContentExcluded(draft)
}

const designSpecs = async (draft: string): Promise<readonly string[]> => {
  const files = await filesBelow(draft, ["templates"])
  const specs = files.filter((path) => /^design_spec(?:\.[^.]+\.[^.]+)?\.md$/i.test(basename(path)))
  return Promise.all(specs.map((path) => readFile(path, "utf8")))
}

const assertSingleKind = async (draft: string, expected: TemplateAssetKind) => {
  const kinds = (await designSpecs(draft)).map((spec) => /^kind:\s+(brand|style|layout|deck)\s*$/im.exec(spec)?.[1])
  if (kinds.length > 0 && kinds.every((kind) => kind === expected)) return
  throw new Error("Template workspace must contain exactly one matching kind")
}

/** That of the template's only description. */
export const resolveTemplateCanvasFormat = async (draft: string): Promise<string | undefined> => {
  const [spec, ...others] = await designSpecs(draft)
  return spec === undefined || others.length > 0 ? undefined : canvasFormatOf(spec)
}

const assertSourceContentExcluded = async (draft: string) => {
  const policy = await readContentPolicy(draft)
  const texts = await filesBelow(draft, ["templates", "previews"])
  for (const path of texts.filter((each) => readable.has(extname(each).toLowerCase()))) {
    if (blockedWordsIn(policy, await readFile(path, "utf8")).length > 0) {
      throw new Error("Template workspace retains source business content")
    }
  }
  const assets = await filesBelow(draft, ["images", "icons"])
  if (assets.some((path) => policy.blockedAssets.includes(basename(path)))) {
    throw new Error("Template workspace retains a source-specific asset")
  }
}
