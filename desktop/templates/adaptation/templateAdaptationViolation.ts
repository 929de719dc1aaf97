import type { TemplateAdaptationPolicy } from "@vantelo/contracts/templateAdaptation"
import { canonicalizeSvg } from "../../runtime/svg/canonicalizeSvg.ts"
import { differenceOf, type StructureRules, structureOf } from "./pageStructure.ts"
import { safeWrapping } from "./safeWrapping.ts"
import { parseTemplatePage, type TemplatePage } from "./templateCandidate.ts"

export const SOURCE = "data-vantelo-template-source"

const repair = {
  source: "当前页未使用允许的模板构图，请按已选适配方式重新生成；密集适配必须采用提供的高容量构图。",
  faithful: "严格复刻只能替换文字内容；请恢复所选模板的元素结构、位置、字号、字体、颜色和固定资产。",
  others: "模板适配仅允许文字区域内部换行；请恢复所选模板的文字锚点、字号及非文字结构、配色和固定资产。",
}

export interface TemplateViolation {
  readonly message: string
  /** The first place that is different. */
  readonly place?: string | undefined
}

type Policy = Pick<TemplateAdaptationPolicy, "id" | "allowTextReflow">

/** What a page has to give back of the template page that it names as its source. */
export const templateAdaptationViolation = (
  { id, allowTextReflow }: Policy,
  candidates: readonly TemplatePage[],
  generatedSvg: string,
  { restyled = false }: Pick<StructureRules, "restyled"> = {},
): TemplateViolation | undefined => {
  if (candidates.length === 0) return undefined
  const page = canonical(generatedSvg)
  const source = candidates.find(({ relative }) => relative === page.getAttribute(SOURCE))
  if (!source) {
    const names = candidates.map(({ relative }) => relative).join("、")
    return { message: repair.source, place: `${SOURCE} 可用：${names}` }
  }
  const template = canonical(source.content)
  const compare = (rules: StructureRules) => differenceOf(structureOf(template, rules), structureOf(page, rules))
  const place = compare({ restyled })
  if (place === undefined) return undefined
  const message = id === "template-faithful" ? repair.faithful : repair.others
  if (!allowTextReflow) return { message, place }
  const elsewhere = compare({ restyled, reflow: true })
  if (elsewhere !== undefined) return { message, place: elsewhere }
  return safeWrapping(template, page, { restyled }) ? undefined : { message, place }
}

/** Saving writes pages anew, so that only what both say in the same way can be compared. */
const canonical = (svg: string) => {
  parseTemplatePage(svg)
  return parseTemplatePage(canonicalizeSvg(svg))
}
