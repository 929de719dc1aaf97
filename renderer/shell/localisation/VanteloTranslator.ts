import { en } from "./en.ts"
import { zhCN } from "./zhCN.ts"

export type TranslationKey = keyof typeof en

/** Gives the text of a key in the language of the interface. */
export type VanteloTranslator = (key: TranslationKey) => string

export const TRANSLATION_FALLBACK_EN = "Text unavailable"
export const TRANSLATION_FALLBACK_ZH_CN = "暂无文字"

/** The product speaks two languages: every Chinese locale reads Simplified Chinese, every other one English. */
export const isChinese = (locale: string): boolean => locale.toLowerCase().startsWith("zh")

/** Never fails: a key without a text is reported in the console and shows the fallback. */
export const createVanteloTranslator = (locale: string): VanteloTranslator => {
  const texts = isChinese(locale) ? zhCN : en
  const fallback = isChinese(locale) ? TRANSLATION_FALLBACK_ZH_CN : TRANSLATION_FALLBACK_EN
  return (key) => {
    const text = texts[key]
    if (text) return text
    console.warn("Missing Vantelo translation", key)
    return fallback
  }
}
