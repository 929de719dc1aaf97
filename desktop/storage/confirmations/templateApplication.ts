/*
 * Puts the confirmed template selection into one sentence, in Chinese for languages that begin
 * with "zh" and in English otherwise.
 */
import type { TemplateSelectionReceipt } from "@vantelo/contracts/confirmUiStrategy"

/** Tells the user how the confirmed templates will be applied. Without templates there is nothing to tell. */
export const templateApplication = (
  receipt: TemplateSelectionReceipt | undefined,
  language: string,
): { readonly value: string } | undefined => {
  if (receipt?.mode !== "templates" || receipt.selections.length === 0) return undefined
  // A library template is named by its id, any other by its kind.
  const names = receipt.selections.map((selection) => (selection.source === "library" ? selection.id : selection.kind))
  const specs = receipt.selections.map(({ kind }) => `design_spec.${kind}.<id>.md`)
  const sentence = language.toLowerCase().startsWith("zh") ? inChinese : inEnglish
  return { value: sentence(names.join("、"), specs.join("、")) }
}

const inChinese = (names: string, specs: string) =>
  `全部页面将按已确认的模板组合「${names}」生成：按种类读取项目内已安装的模板规范（templates/${specs}），内容按大纲逐页填充。`

/**
 * Takes only the names: its sentence mentions the specs in general, so the second argument is
 * ignored.
 */
const inEnglish = (names: string) =>
  `All pages will follow the confirmed template set "${names}", using the installed kind-qualified specs under templates/ and filling content page by page from the outline.`
