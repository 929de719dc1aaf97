import { isInterfaceLocale, type InterfaceLocale } from "./locales.ts"
import { dict as english, type SessionTexts } from "./session/en.ts"

type LoadedLocale = Exclude<InterfaceLocale, "en">

/** Fetches the texts of the session views in a language. English is there from the start. */
export const loaders: Readonly<Record<LoadedLocale, () => Promise<SessionTexts>>> = {
  ar: async () => ({ ...english, ...(await import("./session/ar.ts")).dict }),
  az: async () => ({ ...english, ...(await import("./session/az.ts")).dict }),
  br: async () => ({ ...english, ...(await import("./session/br.ts")).dict }),
  bs: async () => ({ ...english, ...(await import("./session/bs.ts")).dict }),
  da: async () => ({ ...english, ...(await import("./session/da.ts")).dict }),
  de: async () => ({ ...english, ...(await import("./session/de.ts")).dict }),
  es: async () => ({ ...english, ...(await import("./session/es.ts")).dict }),
  fi: async () => ({ ...english, ...(await import("./session/fi.ts")).dict }),
  fr: async () => ({ ...english, ...(await import("./session/fr.ts")).dict }),
  hi: async () => ({ ...english, ...(await import("./session/hi.ts")).dict }),
  id: async () => ({ ...english, ...(await import("./session/id.ts")).dict }),
  it: async () => ({ ...english, ...(await import("./session/it.ts")).dict }),
  ja: async () => ({ ...english, ...(await import("./session/ja.ts")).dict }),
  ko: async () => ({ ...english, ...(await import("./session/ko.ts")).dict }),
  nl: async () => ({ ...english, ...(await import("./session/nl.ts")).dict }),
  no: async () => ({ ...english, ...(await import("./session/no.ts")).dict }),
  pa: async () => ({ ...english, ...(await import("./session/pa.ts")).dict }),
  pl: async () => ({ ...english, ...(await import("./session/pl.ts")).dict }),
  ru: async () => ({ ...english, ...(await import("./session/ru.ts")).dict }),
  sv: async () => ({ ...english, ...(await import("./session/sv.ts")).dict }),
  th: async () => ({ ...english, ...(await import("./session/th.ts")).dict }),
  tr: async () => ({ ...english, ...(await import("./session/tr.ts")).dict }),
  uk: async () => ({ ...english, ...(await import("./session/uk.ts")).dict }),
  ur: async () => ({ ...english, ...(await import("./session/ur.ts")).dict }),
  vi: async () => ({ ...english, ...(await import("./session/vi.ts")).dict }),
  zh: async () => ({ ...english, ...(await import("./session/zh.ts")).dict }),
  zht: async () => ({ ...english, ...(await import("./session/zht.ts")).dict }),
}

/** What has been fetched. It stays as long as the page. */
export const dicts = new Map<InterfaceLocale, SessionTexts>([["en", english]])

/** The texts in a language, fetched when somebody asks for the first time. */
export const sessionTextsIn = async (locale: InterfaceLocale): Promise<SessionTexts> => {
  const known = dicts.get(locale)
  if (known) return known
  const loaded = await loaders[locale as LoadedLocale]()
  dicts.set(locale, loaded)
  return loaded
}

export const normalizeLocale = (value: string): InterfaceLocale => (isInterfaceLocale(value) ? value : "en")

/** The language that somebody chose for the session views, if there is one. An unknown one is English. */
export const readStoredLocale = (): InterfaceLocale | undefined => {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem("tessaret.global.dat:language") || "null")
    const locale = (stored as { readonly locale?: unknown } | null)?.locale
    return typeof locale === "string" ? normalizeLocale(locale) : undefined
  } catch {
    return undefined
  }
}
