import type { CalibrationSource, CalibrationSourcePage } from "./CalibrationSource.ts"

type Version = CalibrationSource["history"]["versions"][number]

/** Tells which pages are still as they were in a version. */
const isAsIn = ({ drafts }: CalibrationSource, version: Version | undefined) => {
  const digests = new Map(version?.slides.map(({ slideId, contentDigest }) => [slideId, contentDigest]))
  for (const { slideId } of drafts) digests.delete(slideId)
  return ({ id, contentDigest }: CalibrationSourcePage) => digests.get(id) === contentDigest
}

const isLastChecked = ({ history }: CalibrationSource) => {
  const check = history.evidence.findLast(({ category }) => category === "FINAL_QUALITY")
  return ({ id }: Version) => id === check?.calibrationVersionId
}

/** The pages as the deck's last check has seen them: what that said of a page holds until the page changes. */
export const checkedPages = (source: CalibrationSource): readonly CalibrationSourcePage[] =>
  source.pages.filter(isAsIn(source, source.history.versions.find(isLastChecked(source))))

/**
 * The pages that were edited one by one since the deck was last checked or changed as a whole. Each of them can be checked by
 * itself; a whole deck would take too long.
 */
export const editedPages = (source: CalibrationSource): readonly CalibrationSourcePage[] => {
  const isChecked = isLastChecked(source)
  const whole = source.history.versions.findLast((each) => isChecked(each) || each.intent !== "direct-edit")
  const isUntouched = isAsIn(source, whole)
  return source.pages.filter((page) => !isUntouched(page))
}
