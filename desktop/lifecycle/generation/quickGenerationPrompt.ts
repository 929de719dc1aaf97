import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { generatedPageSvgRequirements } from "./pageRequirements.ts"
import { templateContract } from "./standardPrompts.ts"

/**
 * Asks for a whole deck in one turn. The agent may be new to the project, so it is told which pages are there, and first of
 * all how the project's template looks.
 */
export const buildQuickGenerationPrompt = (
  { name, canvasFormat }: Pick<ProjectSnapshot, "name" | "canvasFormat">,
  request: string,
  pageCount: number,
  existingPages: readonly number[] = [],
  templateContext?: string,
): string =>
  [
    ...(templateContext === undefined ? [] : [templateContract(templateContext)]),
    `执行 Vantelo 快速生成任务。项目主题：${name}`,
    `用户需求：${request}`,
    [
      "项目主题和用户需求共同限定内容范围，不得虚构或替换主题。",
      "除非用户另有要求，页面文字必须使用用户需求的语言。",
      `请严格生成 ${pageCount} 页，画布格式为 ${canvasFormat}：第 1 页为封面，第 2 至 ${pageCount - 1} 页为内容页，第 ${pageCount} 页为结束页。`,
      generatedPageSvgRequirements(canvasFormat),
      existing(existingPages, pageCount),
      `立即从第一张尚不存在的页面开始调用 vantelo_save_page，不要先撰写整套方案或长篇说明；totalPages 必须为 ${pageCount}。`,
      "每次调用只生成当前页，保存成功后才能继续下一页；全部页面完成后调用 vantelo_run_quality_check，质量检查通过后调用 vantelo_export_pptx。",
      "快速流程不提问、不需要确认，并且不得使用 shell、Python 或项目以外的路径。",
    ].join(""),
  ].join("\n")

const existing = (pages: readonly number[], pageCount: number) => {
  if (pages.length === 0) return ""
  const rest = pages.length < pageCount ? "不要重新生成这些页面。" : "全部页面已经存在，请直接进行质量检查。"
  return `以下页面已经保存：第 ${pages.join("、")} 页；${rest}`
}
