import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"

const known = ["ppt169", "ppt43"] as const

/** The shape of the slides in words. */
export const canvasLabel = (canvasFormat: string, t: VanteloTranslator): string => {
  const format = known.find((each) => each === canvasFormat)
  return format ? t(`quickGenerate.canvas.${format}`) : canvasFormat
}
