import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { templateAdaptationBehavior, type TemplateAdaptationPolicy } from "@vantelo/contracts/templateAdaptation"
import { kindOfDesignSpec } from "../../runtime/templates/designSpecName.ts"
import { readConfirmedTemplateAdaptation } from "../adaptation/readConfirmedTemplateAdaptation.ts"
import { selectTemplateAdaptationCandidates } from "../adaptation/templateAdaptation.ts"
import { candidateOf, FIXED, type TemplateCandidate, type TemplatePage } from "../adaptation/templateCandidate.ts"
import { SOURCE } from "../adaptation/templateAdaptationViolation.ts"
import { type InstalledTemplateFiles, readInstalledTemplateFiles } from "./installedTemplateFiles.ts"

const LARGEST_CONTEXT = 64 * 2 ** 10

export interface TemplateGenerationPlan {
  /** What the prompt for a page says of the project's templates. */
  readonly context: string
  /** How closely the user wants them to be followed, if they were asked. */
  readonly policy: TemplateAdaptationPolicy | undefined
  /** The pages in the context. */
  readonly candidates: readonly TemplatePage[]
  /** Whether colours and fonts come from another template than the pages. */
  readonly restyled: boolean
}

type TemplateProject = Pick<ProjectSnapshot, "projectPath" | "template">

/** Nothing for a project that is designed freely. */
export const loadInstalledTemplateGenerationPlan = async (
  project: TemplateProject,
  pageType: string,
): Promise<TemplateGenerationPlan | undefined> => {
  const files = await installedFiles(project)
  if (!files) return undefined
  const policy = await readConfirmedTemplateAdaptation(project.projectPath)
  const selected = selectTemplateAdaptationCandidates(policy, files.pages.map(candidateOf), pageType)
  const kinds = files.specs.map(({ relative }) => kindOfDesignSpec(relative))
  const restyled = kinds.includes("brand") || kinds.includes("style")
  const instructions = policy ? [`${templateAdaptationBehavior(policy)}\n${usageOf(selected, restyled)}`] : []
  return { ...fitting(instructions, files.specs, selected), policy, restyled }
}

export const loadInstalledTemplateGenerationContext = async (
  project: TemplateProject,
  pageType: string,
): Promise<string | undefined> => (await loadInstalledTemplateGenerationPlan(project, pageType))?.context

const MOST_DECK_PAGES = 6

/** The kinds of pages that a deck made in one go has, the indispensable ones first. */
const deckRoles = ["cover", "content", "ending", "data", "comparison", "process"] as const

const hasTitle = ({ content }: TemplatePage) => content.includes('data-pptx-placeholder="title"')

/** What the prompt for a whole deck says of its templates, with one page of each kind. */
export const loadInstalledTemplateDeckContext = async (project: TemplateProject): Promise<string | undefined> => {
  const files = await installedFiles(project)
  if (!files) return undefined
  const candidates = files.pages.map(candidateOf)
  // Decks often begin with a page unlike the others, and such pages have no title.
  const ordered = [...candidates.filter(hasTitle), ...candidates]
  const roles = new Set([...deckRoles, ...candidates.map(({ role }) => role)])
  const pages = Array.from(roles, (role) => ordered.find((each) => each.role === role) ?? []).flat()
  return fitting([], files.specs, pages.slice(0, MOST_DECK_PAGES)).context
}

const installedFiles = async ({
  projectPath,
  template,
}: TemplateProject): Promise<InstalledTemplateFiles | undefined> => {
  const files = await readInstalledTemplateFiles(projectPath)
  if (files.specs.length > 0) return files
  if (template) throw new Error("Installed template Design Spec is missing")
  return undefined
}

const usageOf = (candidates: readonly TemplateCandidate[], restyled: boolean) =>
  candidates.length === 0
    ? "此模板只有设计规范，没有可复刻的 SVG 构图；严格遵守规范中的配色、字体和品牌资产。"
    : [
        `从下面候选中选择一个作为本页基础。SVG 根节点 ${SOURCE} 必须等于该候选的相对路径。`,
        "保持根坐标系，替换文字内容；所有固定元素及其属性保持不变。",
        "容量优先按 body/object 占位区域数衡量；无区域标记时按非固定 text 槽位数衡量。",
        `带 ${FIXED}="true" 的文字逐字保留；图片占位和 data-pptx-replace-with 组的内容换成本页自己的。`,
        restyled ? "颜色和字体例外：把候选页中的换成下面品牌或风格规范所定的。" : "",
      ].join("")

const sectionOf = ({ relative, content }: TemplatePage) => `--- ${relative} ---\n${content.trim()}`

/** Of pages that don't fit into a prompt, the last ones stay out. */
const fitting = (instructions: readonly string[], specs: readonly TemplatePage[], pages: readonly TemplatePage[]) => {
  for (let count = pages.length; count >= 0; count--) {
    const candidates = pages.slice(0, count)
    const context = [...instructions, ...[...specs, ...candidates].map(sectionOf)].join("\n\n")
    if (Buffer.byteLength(context) <= LARGEST_CONTEXT) return { context, candidates }
  }
  throw new Error("Installed template generation context exceeds 64 KiB")
}
