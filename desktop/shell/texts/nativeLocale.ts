import type { DesktopNativeLocale } from "./DesktopNativeBundle.ts"

let chosen: DesktopNativeLocale | undefined

/** The language in which pages have sent the texts, once they have. */
export const nativeLocale = (): DesktopNativeLocale | undefined => chosen

export const setNativeLocale = (locale: DesktopNativeLocale): void => {
  chosen = locale
}
