import { createEffect, createSignal } from "solid-js"
import { readStoredText, writeStoredText } from "../storedText.ts"
import { isChinese } from "./VanteloTranslator.ts"

const storageKey = "tessaret.global.dat:language"

/** The locale that the user chose, or nothing before the first choice. */
export const readStoredLocale = (): string | undefined => {
  try {
    const stored: unknown = JSON.parse(readStoredText(storageKey) ?? "null")
    const locale = (stored as { readonly locale?: unknown } | null)?.locale
    return typeof locale === "string" ? locale : undefined
  } catch {
    return undefined
  }
}

/** The locale of the interface: the user's choice, or else the system's first language. */
export const createInterfaceLocale = () => {
  const [locale, setLocale] = createSignal(readStoredLocale() ?? navigator.language)

  // Fonts, line breaks and screen readers go by the language of the page.
  createEffect(locale, (current) => {
    document.documentElement.lang = isChinese(current) ? "zh-CN" : "en"
  })

  const selectLocale = (next: "en" | "zh") => {
    setLocale(next)
    writeStoredText(storageKey, JSON.stringify({ locale: next }))
  }
  return { locale, selectLocale }
}
