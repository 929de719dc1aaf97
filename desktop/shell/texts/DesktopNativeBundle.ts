/*
 * Defines which languages and texts a page may send to the main process, and checks an untyped
 * value against that. The checks run from cheap to thorough: a record, its size, its language,
 * then each text. A value that passes is returned as the same object, not a copy.
 */
import { DESKTOP_NATIVE_KEYS, type DesktopNativeKey } from "@vantelo/contracts/desktopNativeTexts"
import { isRecord } from "../../files/isRecord.ts"

/** All native texts in one language, as a page sends them. */
export interface DesktopNativeBundle {
  readonly locale: DesktopNativeLocale
  readonly messages: Readonly<Record<DesktopNativeKey, string>>
}

export const DESKTOP_NATIVE_LOCALES = [
  ...(["en", "zh", "zht", "ko", "de", "es", "fr", "da", "ja", "pl", "ru", "uk", "bs", "ar"] as const),
  ...(["no", "br", "th", "tr", "hi", "nl", "id", "vi", "it", "ur", "pa", "az", "fi", "sv"] as const),
] as const

export type DesktopNativeLocale = (typeof DESKTOP_NATIVE_LOCALES)[number]

export const DESKTOP_NATIVE_MAX_PAYLOAD_BYTES = 64 * 1024

/** The bundle, if the value is one: complete, with nothing on top, and not too large. */
export const parseDesktopNativeBundle = (value: unknown): DesktopNativeBundle | undefined => {
  if (!isRecord(value) || !isSmall(value)) return undefined
  const { locale, messages } = value
  // Further fields beside `locale` and `messages` don't matter here, though they count towards the
  // size.
  const isBundle =
    DESKTOP_NATIVE_LOCALES.some((known) => known === locale) && isRecord(messages) && isComplete(messages)
  return isBundle ? (value as unknown as DesktopNativeBundle) : undefined
}

const isSmall = (value: object) => {
  try {
    // Bytes of UTF-8, not characters: an "ü" counts as two. A value that contains itself makes
    // `JSON.stringify` throw and is refused.
    return Buffer.byteLength(JSON.stringify(value)) <= DESKTOP_NATIVE_MAX_PAYLOAD_BYTES
  } catch {
    return false
  }
}

const isComplete = (messages: Readonly<Record<string, unknown>>) =>
  Object.keys(messages).length === DESKTOP_NATIVE_KEYS.length &&
  DESKTOP_NATIVE_KEYS.every((key) => Object.hasOwn(messages, key) && typeof messages[key] === "string")
