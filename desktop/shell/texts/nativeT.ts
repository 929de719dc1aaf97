import {
  DESKTOP_NATIVE_ENGLISH,
  DESKTOP_NATIVE_KEYS,
  type DesktopNativeKey,
} from "@vantelo/contracts/desktopNativeTexts"
import type { DesktopNativeBundle } from "./DesktopNativeBundle.ts"
import { setNativeLocale } from "./nativeLocale.ts"

export type TextParameters = Readonly<Record<string, unknown>>

let current: DesktopNativeBundle = { locale: "en", messages: DESKTOP_NATIVE_ENGLISH }

/** Whether these texts differ from those so far, so that whatever shows them all the time has to be drawn anew. */
export const setNativeTranslations = (next: DesktopNativeBundle): boolean => {
  const isSame =
    next.locale === current.locale && DESKTOP_NATIVE_KEYS.every((key) => next.messages[key] === current.messages[key])
  setNativeLocale(next.locale)
  if (!isSame) current = next
  return !isSame
}

/** A text of the main process in the user's language. */
export const nativeT = (key: DesktopNativeKey, parameters?: TextParameters): string =>
  formatDesktopNativeMessage(current.messages[key], parameters)

/** Fills in each `{{name}}`. One without a parameter stays. */
export const formatDesktopNativeMessage = (message: string, parameters?: TextParameters): string =>
  parameters
    ? message.replaceAll(/\{\{([^{}]+)\}\}/g, (placeholder, name: string) =>
        Object.hasOwn(parameters, name) && parameters[name] !== undefined ? String(parameters[name]) : placeholder,
      )
    : message
