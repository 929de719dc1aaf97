import * as z from "zod"
import { nonEmptyString, timestampSchema, trimmedText, uuidSchema } from "./conventions.ts"

/** The documents that a deck is made from. */

/** What file names of each kind end in. */
export const standardSourceExtensions = {
  PDF: ["pdf"],
  DOCX: ["docx"],
  PPTX: ["pptx"],
  XLSX: ["xlsx", "xlsm"],
  IMAGE: ["png", "jpg", "jpeg", "webp", "gif", "bmp", "svg"],
  MARKDOWN: ["md", "markdown"],
  TEXT: ["txt"],
} as const

export type StandardSourceKind = z.infer<typeof standardSourceKindSchema>
export const standardSourceKindSchema = z.enum(["PDF", "DOCX", "PPTX", "XLSX", "IMAGE", "MARKDOWN", "TEXT", "UNKNOWN"])

const kindOfExtension = new Map<string, StandardSourceKind>(
  Object.entries(standardSourceExtensions).flatMap(([kind, extensions]) =>
    extensions.map((extension) => [extension, kind as StandardSourceKind] as const),
  ),
)

/** The kind that a file's name tells, by what follows its last dot. */
export const sourceKindFor = (fileName: string): StandardSourceKind =>
  kindOfExtension.get(/\.([^.]+)$/.exec(fileName)?.[1]?.toLowerCase() ?? "") ?? "UNKNOWN"

export const standardSourceStatusSchema = z.enum(["IMPORTED", "PARSING", "READY", "FAILED", "DISABLED"])

/** Why the analysis of a document failed. */
export type StandardSourceFailureCode = z.infer<typeof standardSourceFailureCodeSchema>
export const standardSourceFailureCodeSchema = z.enum([
  "CORRUPT_DOCUMENT",
  "ENCRYPTED_PDF",
  "DOCUMENT_TOO_LARGE",
  "PARSER_FAILED",
  "CANCELLED",
])

const twoGibibytes = 2 ** 31

export type ProjectSourceRecord = z.infer<typeof projectSourceRecordSchema>
export const projectSourceRecordSchema = z.strictObject({
  id: uuidSchema,
  projectId: nonEmptyString,
  name: trimmedText(1, 500),
  /** Where the user's file was when it was imported. */
  originalPath: nonEmptyString,
  /** Our copy, inside the project folder. */
  projectPath: z.string().regex(/^sources\/originals\/[^/\\]+$/),
  kind: standardSourceKindSchema,
  size: z.int().min(0).max(twoGibibytes),
  status: standardSourceStatusSchema,
  /** False once the user has removed or replaced the document. */
  enabled: z.boolean(),
  primary: z.boolean(),
  /** The deck's own text is the whole content: nothing may be added to it. */
  closedCorpus: z.boolean(),
  summary: trimmedText(1, 2000).optional(),
  /** The document as Markdown, inside the project folder. */
  conversionPath: z
    .string()
    .regex(/^analysis\/sources\/[0-9a-f-]+\.md$/)
    .optional(),
  failureCode: standardSourceFailureCodeSchema.optional(),
  createdAt: timestampSchema,
  updatedAt: timestampSchema,
})

/** Of one project. */
export const MOST_STANDARD_SOURCES = 500

/** A source as pages list it, without its paths. */
export type StandardSourceItem = z.infer<typeof standardSourceItemSchema>
export const standardSourceItemSchema = projectSourceRecordSchema.pick({
  id: true,
  name: true,
  kind: true,
  size: true,
  status: true,
  primary: true,
  summary: true,
  failureCode: true,
})
