import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"

const known = [
  ...(["cover", "toc", "section", "content", "data", "comparison"] as const),
  ...(["process", "timeline", "case", "summary", "ending"] as const),
]

/** What a page is for, in words. */
export const pageTypeLabel = (pageType: string, t: VanteloTranslator): string => {
  const type = known.find((each) => each === pageType)
  return type ? t(`standard.outline.type.${type}`) : pageType
}
