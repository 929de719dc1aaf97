/*
 * Describes the converter's report and holds it against what was found out apart from it: the
 * path, the size of the file, the slides in the archive and the number of pages expected. The
 * schema is for parsing and validateReport for the comparison, which needs an already parsed
 * report. It returns nothing when all agrees and throws the message of the first broken rule
 * otherwise.
 */
import * as z from "zod"
import { samePath } from "../../files/paths.ts"
import { countFits, issueCategorySchema, type ReportRule, requireRules } from "./reportSchemas.ts"

/**
 * Used twice in the report, for the pages that were converted and for those that the quality look
 * saw, so that the two can be compared.
 */
const fingerprint = z.object({ digest: z.string(), file_count: z.int() })

/** What the converter writes about the deck that it made. */
export type PostflightReport = z.infer<typeof postflightReportSchema>
export const postflightReportSchema = z.object({
  status: z.string(),
  output: z.object({ path: z.string(), bytes: z.int() }),
  source: z.object({ svg_slide_count: z.int(), fingerprint }),
  package: z.object({ slides: z.int() }),
  /** The converter's own look at the pages. */
  quality: z.object({
    source_fingerprint: fingerprint,
    categories: z.object({ introduced: issueCategorySchema }),
  }),
})

/**
 * Only report holds the converter's own claims; the other facts have to come from elsewhere, or
 * the rules would compare the report with itself.
 */
interface Facts {
  readonly report: PostflightReport
  readonly output: string
  readonly fileSize: number
  readonly archive: { readonly slideCount: number }
  readonly expectedPages: number
}

/**
 * True for an empty list, so each rule has to pass the counts that it means to test.
 */
const all = (counts: readonly number[], expected: number) => counts.every((count) => count === expected)

/**
 * With 12 pages expected, five counts must be 12: the source's slides and files, the package's
 * slides, those in the archive and the files of the quality look. One slide missing from the
 * archive alone gives "PPTX Slide count mismatch".
 */
const rules: readonly ReportRule<Facts>[] = [
  [({ report, output }) => samePath(report.output.path, output), "postflight output path mismatch"],
  [({ report, fileSize }) => report.output.bytes === fileSize, "postflight file size mismatch"],
  [
    ({ report: { source }, expectedPages }) =>
      all([source.svg_slide_count, source.fingerprint.file_count], expectedPages),
    "postflight source page count mismatch",
  ],
  [
    ({ report, archive, expectedPages }) => all([report.package.slides, archive.slideCount], expectedPages),
    "PPTX Slide count mismatch",
  ],
  [
    ({ report: { source, quality }, expectedPages }) =>
      quality.source_fingerprint.digest === source.fingerprint.digest &&
      quality.source_fingerprint.file_count === expectedPages,
    "postflight quality fingerprint mismatch",
  ],
  [({ report }) => countFits(report.quality.categories.introduced), "postflight warning count mismatch"],
]

/** Fails on the first contradiction between the report, the deck's file and the pages that it should show. */
export const validateReport = (
  report: PostflightReport,
  output: string,
  fileSize: number,
  archive: { readonly slideCount: number },
  expectedPages: number,
): void => requireRules(rules, { report, output, fileSize, archive, expectedPages })
