import { en, type TranslationKey } from "./en.ts"
import { isChinese } from "./isChinese.ts"
import { zhCN } from "./zhCN.ts"

export { isChinese }
export type { TranslationKey }

/** Gives the text of a key in the language of the interface. */
export type VanteloTranslator = (key: TranslationKey) => string

export const TRANSLATION_FALLBACK_EN = "Text unavailable"
export const TRANSLATION_FALLBACK_ZH_CN = "暂无文字"

/** Never fails: a key without a text is reported in the console and shows the fallback. */
export const createVanteloTranslator = (locale: string): VanteloTranslator => {
  const texts = isChinese(locale) ? zhCN : en
  const fallback = isChinese(locale) ? TRANSLATION_FALLBACK_ZH_CN : TRANSLATION_FALLBACK_EN
  return (key) => {
    const text = Object.hasOwn(texts, key) ? texts[key] : ""
    if (text) return text
    console.warn("Missing Vantelo translation", key)
    return fallback
  }
}

/** The text of a key that arrives in a record, such as the `messageKey` of a failure. All other keys are typed. */
export const translateRecordKey = (t: VanteloTranslator, key: string): string => t(key as TranslationKey)
