import { lstat, mkdir, realpath, stat } from "node:fs/promises"
import { basename, dirname, extname, join } from "node:path"
import { isInside, samePath, requireAbsolute } from "../../files/paths.ts"

/** What the skill pack's commands may read and write: each function gives the path to hand over, or refuses it. */

const STAGED_DECK = /^export-v\d{3,}-[0-9a-f-]+\.pptx$/i

const canonicalFile = async (path: string): Promise<string | undefined> => {
  const file = await realpath(path).catch(() => undefined)
  return file && (await stat(file)).isFile() ? file : undefined
}

export const requireSvgPage = async (path: string): Promise<string> => {
  const page = await canonicalFile(path)
  if (!page || extname(page).toLowerCase() !== ".svg") {
    throw new Error("SVG page preflight candidate must be an existing SVG file")
  }
  return page
}

export const requireReportBeside = async (page: string, report: string): Promise<string> => {
  if (extname(report) !== ".json" || !samePath(await realpath(dirname(report)), dirname(page))) {
    throw new Error("SVG page preflight report must stay beside its candidate")
  }
  return report
}

export const requireStagingOutput = async (project: string, output: string): Promise<string> => {
  requireAbsolute("Export staging path", output)
  const staging = join(project, ".workflow-staging")
  await stat(staging)
  if (!samePath(await realpath(dirname(output)), staging) || !STAGED_DECK.test(basename(output))) {
    throw new Error("Export output must be a bounded staging file")
  }
  return join(staging, basename(output))
}

export const requireTemplateDraftPath = async (path: string, skillRoot: string): Promise<string> => {
  requireAbsolute("Template draft path", path)
  const [draft, pack] = await Promise.all([realpath(path), realpath(skillRoot)])
  if (!(await stat(draft)).isDirectory()) throw new Error("Template draft path must be a directory")
  if (samePath(draft, pack) || isInside(pack, draft) || isInside(draft, pack)) {
    throw new Error("Template draft cannot overlap the DAZ Urezid runtime root")
  }
  return draft
}

export const requireTemplateSource = async (draft: string): Promise<string> => {
  const source = join(draft, "source", "original.pptx")
  const file = await canonicalFile(source)
  if (!file || !samePath(file, source)) throw new Error("Template source must be a real PPTX file in its draft")
  return file
}

/** A folder right in the draft, to which no link leads. */
export const requireDirectDirectory = async (draft: string, name: string, title: string): Promise<string> => {
  const path = join(draft, name)
  // Unlike `stat`, this takes no link for a folder.
  if (!(await lstat(path)).isDirectory()) throw new Error(`${title} directory must be a real directory`)
  const folder = await realpath(path)
  if (!samePath(dirname(folder), draft)) throw new Error(`${title} directory escapes the draft root`)
  return folder
}

export const requireAnalysisFolder = async (draft: string): Promise<string> => {
  await mkdir(join(draft, "analysis"), { recursive: true })
  return requireDirectDirectory(draft, "analysis", "Template analysis")
}
