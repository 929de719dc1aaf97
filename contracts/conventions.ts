import * as z from "zod"

/**
 * What the records of the desktop API have in common. A record is written as its table reads, one field a line:
 *
 *     export type HandoutSnapshot = z.infer<typeof handoutSnapshotSchema>
 *     export const handoutSnapshotSchema = z
 *       .strictObject({
 *         id: uuidSchema,
 *         title: trimmedText(1, 200),
 *         pageCount: naturalNumber,
 *         sentAt: timestampSchema.optional(),
 *       })
 *       .refine(({ pageCount, sentAt }) => sentAt === undefined || pageCount > 0, {
 *         path: ["sentAt"],
 *         message: "Empty handouts cannot be sent",
 *       })
 *
 * `z.strictObject` refuses fields that it doesn't list, `z.object` drops them. Bounded texts are `trimmedText` or `text`,
 * since `z.string().max` counts differently. Each rule across fields is a `.refine`, or a `.superRefine` where one rule
 * names several places. Rules run even when a field breaks a bound or a pattern, so that all issues arrive together, but
 * not when a field is missing or of the wrong kind: a rule may rely on its types. Giving a rule or a field `abort` or
 * `when` would break this. Records that others extend keep their rules apart, since zod refuses to `extend`, `pick` or
 * `omit` what has rules.
 *
 * The built application makes each constant of these modules when it is first used, or never: none may count on another's
 * turn, or do more than make its value.
 */

// Zod would write functions while the program runs, which the content policy of the pages forbids. It is no slower without.
z.config({ jitless: true })

// Zod's own bounds count code points, of which an emoji is one. Ours count UTF-16 code units, as `length` does.
export const lengthWithin = (minimum: number, maximum: number) =>
  z.check<string>(({ value: input, issues }) => {
    const common = { origin: "string", inclusive: true, input, continue: true } as const
    if (input.length < minimum) issues.push({ code: "too_small", minimum, ...common })
    if (input.length > maximum) issues.push({ code: "too_big", maximum, ...common })
  })

/** Text that is taken as it stands. */
export const text = (minimum: number, maximum = Infinity) => z.string().check(lengthWithin(minimum, maximum))

// A text that was cut in the middle of an emoji ends in half a character, which databases and files keep differently.
const wellFormed = z.overwrite((value: string) => value.toWellFormed())

/** Text without the white space around it. The bounds hold for what remains. */
export const trimmedText = (minimum: number, maximum = Infinity) =>
  z.string().check(z.trim(), wellFormed, lengthWithin(minimum, maximum))

/** Trimmed text of at least one character, the type of most fields that name something. */
export const nonEmptyString = trimmedText(1)

export const identifierSchema = trimmedText(1, 160)

/** A whole number from 0: counts, revisions, positions. */
export const naturalNumber = z.int().min(0)

/** A whole number from 1: page numbers, versions. */
export const positiveInteger = z.int().min(1)

export const uuidSchema = z.uuid()

/** The SHA-256 of some content in lower-case hexadecimal digits. */
export const sha256Schema = z.string().regex(/^[0-9a-f]{64}$/)

// Seconds may be missing beside a zone, which zod's own format doesn't allow. Its pattern for dates knows leap years.
const realDate = z.regexes.date.source.slice(1, -1)
const timeOfDay = String.raw`(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d(?:\.\d+)?)?`
const offset = String.raw`[+-](?:[01]\d|2[0-3]):[0-5]\d`

/** A colour such as "#1D4ED8". */
export const hexColorSchema = z.string().regex(/^#[0-9A-F]{6}$/i)

/** A date and time with its zone, "Z" or an offset such as "+02:00". */
export const timestampSchema = z.string().regex(new RegExp(`^${realDate}T${timeOfDay}(?:Z|${offset})$`))

/** A date and time in UTC, ending in "Z". */
export const utcTimestampSchema = z.string().regex(new RegExp(`^${realDate}T${timeOfDay}Z$`))

const previewUrl = /^data:image\/(svg\+xml|png|jpeg|webp|gif);base64,[A-Za-z0-9+/]+={0,2}$/

/** In characters. */
const mostRemembered = 50_000_000
const rememberedPreviews = new Set<string>()
let remembered = 0

/** The same pictures stand in one answer after the other, and to read them again takes longer than all the rest. */
const isPreviewUrl = (url: string): boolean => {
  if (rememberedPreviews.has(url)) return true
  if (!previewUrl.test(url)) return false
  if (remembered + url.length > mostRemembered) {
    rememberedPreviews.clear()
    remembered = 0
  }
  rememberedPreviews.add(url)
  remembered += url.length
  return true
}

/** An image that travels inside its record, as a Base64 data URL. */
export const previewUrlSchema = text(0, 14_000_000).refine(isPreviewUrl, "Must be an image as a Base64 data URL")

/** For rules on lists: no value stands in them twice. */
export const allDifferent = (values: readonly unknown[]) => new Set(values).size === values.length

/** For rules on numbered lists: they read 1, 2, 3 and so on. */
export const countsFromOne = (numbers: readonly number[]) => numbers.every((number, index) => number === index + 1)
