/*
 * Judges a finished deck by a list of checks: one for the number of slides, one for the words of
 * each expected slide, and one each for palette and fonts. A check gives a finding, or undefined
 * when all is well, and the summary is counted from these. Slide count and words give errors,
 * which fail the deck; palette and fonts give warnings, which leave it passed.
 */
import {
  beautifyValidationSchema,
  type BeautifyContentLock,
  type BeautifyPlan,
  type BeautifyValidation,
} from "@vantelo/contracts/beautify"
import { differenceDetail, isSame, multisetDifference, stringsFor } from "./slideWords.ts"

export interface OutputFacts {
  /**
   * What the source deck said; the other lock is held against it.
   */
  readonly expected: BeautifyContentLock
  /** What the finished deck says. */
  readonly actual: BeautifyContentLock
  readonly plan: BeautifyPlan
  readonly outputFileName: string
}

type Finding = BeautifyValidation["findings"][number]

/**
 * Compares a redrawn deck with the one that it was made from. Only words and numbers can be wrong: colours and fonts are
 * those of the plan, unless the user has had them changed since.
 */
export const validateBeautifyOutputFacts = (facts: OutputFacts): BeautifyValidation => {
  const { expected, actual, plan, outputFileName } = facts
  // There are as many checks as expected slides plus three. Ten slides give 13 checks, and if only
  // the palette is off, the summary reads 12 ok, 1 warning, 0 errors, and the deck passes.
  const checks = [countOf(facts), ...wordsOf(facts), paletteOf(facts), typographyOf(facts)]
  const findings = checks.filter((finding) => finding !== undefined)
  const count = (level: Finding["level"]) => findings.filter((finding) => finding.level === level).length
  // The schema has the last word: a result that doesn't fit it throws. The actual lock was read
  // from the new deck, so its source digest is the digest of the output.
  return beautifyValidationSchema.parse({
    schemaVersion: 1,
    planRevision: plan.revision,
    sourceDigest: expected.sourceDigest,
    contentDigest: expected.contentDigest,
    outputDigest: actual.sourceDigest,
    outputFileName,
    slideCount: actual.slideCount,
    passed: count("error") === 0,
    summary: { ok: checks.length - findings.length, warning: count("warning"), error: count("error") },
    findings,
  })
}

const countOf = ({ expected: { slideCount: expected }, actual: { slideCount: actual } }: OutputFacts) =>
  expected === actual ? undefined : error("page_count", `Expected ${expected} slides, received ${actual}.`)

/**
 * Slides are paired by position, so two that changed places are both reported if their words
 * differ. A slide that the output lacks is compared with an empty list and so loses all its words.
 * Surplus slides at the end aren't looked at here; the slide count catches them.
 */
const wordsOf = ({ expected, actual }: OutputFacts) =>
  expected.slides.map((slide, index) => {
    const found = actual.slides[index]
    const difference = multisetDifference(stringsFor(slide), found ? stringsFor(found) : [])
    if (isSame(difference)) return undefined
    return { ...error("content_fidelity", differenceDetail(difference)), slideNumber: slide.slideNumber }
  })

/**
 * One palette colour anywhere in the theme or on the slides is enough. Both sides are put in
 * capitals, so "#2563eb" matches "#2563EB". An empty palette matches nothing and gives the
 * warning.
 */
const paletteOf = ({ plan: { palette }, actual: { identity } }: OutputFacts) => {
  const used = new Set([...identity.themeColors, ...identity.observedColors].map((color) => color.toUpperCase()))
  return palette.colors.some((color) => used.has(color.toUpperCase()))
    ? undefined
    : warning("palette_fidelity", "No confirmed palette color was found in the output deck.")
}

const typographyOf = ({ plan: { typography }, actual: { identity } }: OutputFacts) => {
  // Drops missing names and ignores case: "Georgia" and undefined become just "georgia".
  const named = (fonts: readonly (string | undefined)[]) => fonts.flatMap((font) => font?.toLowerCase() ?? [])
  const used = new Set(named([identity.titleFont, identity.bodyFont, ...identity.observedFonts]))
  // Unlike colours, each font that the plan names has to be found, though in any role: a title
  // font used only in the body counts too.
  return named([typography.titleFont, typography.bodyFont]).every((font) => used.has(font))
    ? undefined
    : warning("typography_fidelity", "The confirmed title or body font is missing from the output deck.")
}

const error = (code: Finding["code"], detail: string): Finding => ({ level: "error", code, detail })
const warning = (code: Finding["code"], detail: string): Finding => ({ level: "warning", code, detail })
