import { DESKTOP_NATIVE_ENGLISH } from "@vantelo/contracts/desktopNativeTexts"
import type { InterfaceLocale } from "../locales.ts"
import type { NativeTexts } from "./NativeTexts.ts"

/** The texts of menus and dialogs that the main process shows. A window loads those of its own language only. */
export const nativeTexts: Readonly<Record<InterfaceLocale, () => Promise<NativeTexts>>> = {
  en: async () => DESKTOP_NATIVE_ENGLISH,
  ar: async () => (await import("./ar.ts")).ar,
  az: async () => (await import("./az.ts")).az,
  br: async () => (await import("./br.ts")).br,
  bs: async () => (await import("./bs.ts")).bs,
  da: async () => (await import("./da.ts")).da,
  de: async () => (await import("./de.ts")).de,
  es: async () => (await import("./es.ts")).es,
  fi: async () => (await import("./fi.ts")).fi,
  fr: async () => (await import("./fr.ts")).fr,
  hi: async () => (await import("./hi.ts")).hi,
  id: async () => (await import("./id.ts")).id,
  it: async () => (await import("./it.ts")).it,
  ja: async () => (await import("./ja.ts")).ja,
  ko: async () => (await import("./ko.ts")).ko,
  nl: async () => (await import("./nl.ts")).nl,
  no: async () => (await import("./no.ts")).no,
  pa: async () => (await import("./pa.ts")).pa,
  pl: async () => (await import("./pl.ts")).pl,
  ru: async () => (await import("./ru.ts")).ru,
  sv: async () => (await import("./sv.ts")).sv,
  th: async () => (await import("./th.ts")).th,
  tr: async () => (await import("./tr.ts")).tr,
  uk: async () => (await import("./uk.ts")).uk,
  ur: async () => (await import("./ur.ts")).ur,
  vi: async () => (await import("./vi.ts")).vi,
  zh: async () => (await import("./zh.ts")).zh,
  zht: async () => (await import("./zht.ts")).zht,
}
