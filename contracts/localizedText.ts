import * as z from "zod"

/** Documents of the confirmation UI hold some texts in several languages: `name`, `name_zh`, `name_zh_tw` and so on. */

const variants = ["", "_zh", "_zh_tw", "_en", "_ja"] as const

type LocalizedKey<Key extends string> = `${Key}${(typeof variants)[number]}`

export type LocalizedText<Key extends string> = { readonly [Variant in LocalizedKey<Key>]?: string | undefined }

const optionalText = z.string().optional()

export const localizedFields = <const Key extends string>(key: Key) =>
  Object.fromEntries(variants.map((variant) => [key + variant, optionalText])) as Record<
    LocalizedKey<Key>,
    typeof optionalText
  >

/** Whether a text is there and holds more than white space. */
export const hasText = (text: string | undefined): text is string => text !== undefined && text.trim() !== ""

/** Whether any language has the text. */
export const hasLocalized = <Key extends string>(record: LocalizedText<Key>, key: Key) =>
  variants.some((variant) => hasText(record[`${key}${variant}`]))

const variantOf = (language: string): (typeof variants)[number] => {
  const tag = language.toLowerCase()
  if (tag.startsWith("zh-tw")) return "_zh_tw"
  if (tag.startsWith("zh")) return "_zh"
  return tag.startsWith("ja") ? "_ja" : "_en"
}

/** The text for readers of a language, or else in the first language that has it. */
export const readLocalized = <Key extends string>(record: LocalizedText<Key>, key: Key, language: string) =>
  ([variantOf(language), "", "_zh", "_en", "_ja", "_zh_tw"] as const)
    .map((variant) => record[`${key}${variant}`])
    .find(hasText)
