import { DESKTOP_NATIVE_ENGLISH, type DesktopNativeKey } from "@vantelo/contracts/desktopNativeTexts"
import { detectLocale, isInterfaceLocale, type InterfaceLocale } from "./locales.ts"
import { nativeTexts } from "./native/index.ts"
import type { NativeTexts } from "./native/NativeTexts.ts"
import { resolveTemplate, type TemplateValues } from "./resolveTemplate.ts"

/** Every text in a language; English where its texts can't be loaded. */
export const build = (locale: InterfaceLocale): Promise<NativeTexts> =>
  nativeTexts[locale]().catch(() => DESKTOP_NATIVE_ENGLISH)

/** The language of the interface: the platform's at first, and the stored choice once that is known. */
const state: { locale: InterfaceLocale; dict: NativeTexts; init?: Promise<InterfaceLocale> } = {
  locale: detectLocale(),
  dict: DESKTOP_NATIVE_ENGLISH,
}

const parseStored = (value: string): unknown => {
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

/** The choice is stored as the code of a locale, or as a record that holds one. */
const pickLocale = (value: unknown): InterfaceLocale | undefined => {
  if (isInterfaceLocale(value)) return value
  const named = typeof value === "object" && !Array.isArray(value) && (value as { locale?: unknown } | null)?.locale
  return isInterfaceLocale(named) ? named : undefined
}

const readChoice = async () => {
  try {
    const stored = await window.api.storeGet("tessaret.global.dat", "language")
    state.locale = pickLocale(stored === null ? null : parseStored(stored)) ?? state.locale
  } catch {
    // The platform's language stays.
  }
  state.dict = await build(state.locale)
  return state.locale
}

/** The language of the interface, once the stored choice has been read. It is read once for each page. */
export const initI18n = (): Promise<InterfaceLocale> => (state.init ??= readChoice())

/** A text in the current language, with its placeholders where no values are given. */
export const t = (key: DesktopNativeKey, values?: TemplateValues): string => resolveTemplate(state.dict[key], values)
