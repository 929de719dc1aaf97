/*
 * Compares a generated page with the templates installed in its project and reports missing
 * colours, fonts and fixed pictures. Design specs and template pages are listed, read and joined
 * into one text of what is expected. Template pages whose path contains the page's role, or else
 * all of them, serve as models; a check that one of them fails itself is dropped. The remaining
 * checks then run on the generated page.
 */
import { readdir, readFile, realpath, stat } from "node:fs/promises"
import { basename, join, relative, sep } from "node:path"
import type { QualityCheckIssue } from "@vantelo/contracts/quality"
import { isInside } from "../../files/paths.ts"
import { readIfThere } from "../../files/readIfThere.ts"
import { PROJECT_FILE } from "../../storage/projectSnapshotFile.ts"
import { kindOfDesignSpec } from "./designSpecName.ts"
import { colorsOf, fonts, picturesOf } from "./templateTraits.ts"

/**
 * Counted from the templates folder as 0, so a/b/x.svg is still read and a/b/c/x.svg is not.
 */
const DEEPEST_FOLDER = 2
const LARGEST_INPUT = 2 * 2 ** 20
const skipped: ReadonlySet<string> = new Set(["active", "cache"])

/** What a generated page lacks of the template that its project has, and no template page of its kind lacks too. */
export const checkInstalledTemplateFidelity = async (
  projectPath: string,
  generatedSvg: string,
): Promise<readonly QualityCheckIssue[]> => {
  if (readIfThere(join(projectPath, PROJECT_FILE)) === undefined) return []
  // Links are resolved first, so a templates folder that points out of the project is noticed.
  const [project, templates] = await Promise.all([realpath(projectPath), realpath(join(projectPath, "templates"))])
  if (!isInside(project, templates)) throw new Error("Installed templates escape the project")
  const inputs = await listInputs(templates)
  const read = (paths: readonly string[]) => Promise.all(paths.map((path) => readInput(join(templates, path))))
  const role = pageRole(generatedSvg)
  const pages = inputs.filter((path) => /\.svg$/i.test(path))
  // The role content matches pages/02_Content.svg. Without the test for a role, a page that names
  // none would match every path.
  const candidates = pages.filter((path) => role && path.toLowerCase().includes(role))
  // The name pattern is anchored at its start, so specs in subfolders do not match.
  const specs = await read(inputs.filter((path) => kindOfDesignSpec(path)))
  const models = await read(candidates.length > 0 ? candidates : pages)
  const template = [...specs, ...models].join("\n")
  // Without a model of the same role, fonts and pictures are not compared. With no template pages
  // at all, no check is dropped.
  return (candidates.length > 0 ? [colorIssue, fontIssue, assetIssue] : [colorIssue])
    .filter((issueOf) => models.every((model) => !issueOf(template, model)))
    .map((issueOf) => issueOf(template, generatedSvg))
    .filter((issue) => issue !== undefined)
}

const pageRole = (svg: string) => {
  const [, one, other] = /data-pptx-page-role\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(svg) ?? []
  return (one ?? other ?? "").toLowerCase()
}

const colorIssue = (template: string, page: string) => {
  const expected = colorsOf(template)
  if (sharesWith(expected, colorsOf(page))) return undefined
  const colors = [...expected].slice(0, 5).join("、")
  return issue("template-color", `当前页未使用模板主色（可用：${colors}）；请沿用模板配色后重新保存。`)
}

const fontIssue = (template: string, page: string) => {
  const expected = fonts(template)
  if (sharesWith(expected, fonts(page))) return undefined
  const names = [...expected].slice(0, 4).join("、")
  return issue("template-font", `当前页未使用模板字体（可用：${names}）；请沿用模板字体后重新保存。`)
}

const assetIssue = (template: string, page: string) => {
  if (sharesWith(picturesOf(template, { fixed: true }), picturesOf(page))) return undefined
  const message = "当前页遗漏了同角色模板页中的固定图片或 Logo；请保留模板资产及其位置后重新保存。"
  return issue("template-fixed-asset", message)
}

/** A template that expects nothing is content with every page. */
const sharesWith = (expected: ReadonlySet<string>, found: ReadonlySet<string>) =>
  expected.size === 0 || [...expected].some((one) => found.has(one))

const issue = (scope: string, message: string): QualityCheckIssue => ({ severity: "error", scope, message })

/** The texts of the installed templates, relative to their folder. */
const listInputs = async (root: string): Promise<readonly string[]> => {
  const walk = async (folder: string, depth: number): Promise<readonly string[]> => {
    // Skipped by name at each depth and before the test for links, so a link called cache raises
    // no error.
    const entries = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => !skipped.has(name))
    const found = entries.map(async (entry) => {
      const path = join(folder, entry.name)
      if (entry.isSymbolicLink()) throw new Error("Installed template fidelity inputs must be real files")
      if (entry.isDirectory()) return depth < DEEPEST_FOLDER ? walk(path, depth + 1) : []
      return entry.isFile() && /\.(?:md|svg)$/i.test(entry.name) ? [relative(root, path).split(sep).join("/")] : []
    })
    return (await Promise.all(found)).flat()
  }
  // The order of readdir is not fixed; sorting keeps the colours and fonts named in messages the
  // same.
  return (await walk(root, 0)).toSorted((one, other) => one.localeCompare(other))
}

const readInput = async (path: string): Promise<string> => {
  // Checked before reading, so an oversized file is not loaded into memory.
  if ((await stat(path)).size > LARGEST_INPUT)
    throw new Error(`Installed template file is too large: ${basename(path)}`)
  return readFile(path, "utf8")
}
