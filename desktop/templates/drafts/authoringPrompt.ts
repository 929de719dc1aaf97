/*
 * Builds the prompt for one authoring turn as a single string: general rules, rules for pages
 * where the kind has them, where to go on, how to finish, and last the request itself as JSON.
 * Nothing is kept between calls, so whatever the agent shall know of an earlier attempt has to
 * come in through `repairFeedback` and `resume`. Findings act in three places: in the JSON, in the
 * demand to fix them, and in the choice of pages to save again.
 */
import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import {
  VANTELO_PUBLISH_USER_TEMPLATE_TOOL as PUBLISH,
  VANTELO_SAVE_USER_TEMPLATE_PAGE_TOOL as SAVE,
} from "../../lifecycle/tools/presentationTools.ts"
import { FIXED } from "../adaptation/templateCandidate.ts"
import { hasPages } from "../pages/hasPages.ts"
import type { AuthoringProgress } from "../pages/stagedPages.ts"
import { LARGEST_TEMPLATE_PAGE, LONGEST_DESIGN_SPEC } from "../pages/templateLimits.ts"
import type { AuthoringEvidence } from "../source/readTemplateSource.ts"

export interface AuthoringWish {
  /**
   * Also the value that the front matter of designSpec has to carry, under a key made from the
   * kind, such as deck_id.
   */
  readonly draftId: string
  readonly kind: TemplateAssetKind
  /**
   * A brief that is missing or only blanks is left out of the request.
   */
  readonly brief?: string | undefined
  readonly evidence: AuthoringEvidence
  /** What the checker found in an earlier attempt. */
  readonly repairFeedback: readonly string[]
}

/**
 * The limits are divided by this for the prompt. One that isn't a multiple of 1024 would appear
 * there as a fraction.
 */
const KiB = 1024

/** One grey pixel, which stands for any photograph. */
const EXAMPLE_PICTURE =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAACXBIWXMAAAPoAAAD6AG1e1JrAAAADElEQVQI12M4cfYSAATIAmiNJlZKAAAAAElFTkSuQmCC"

/** Asks for a whole template in one turn. */
export const authoringPrompt = (wish: AuthoringWish, resume: AuthoringProgress | undefined): string => {
  const { draftId, kind, brief, evidence, repairFeedback } = wish
  // Spreading false, undefined or an empty string adds no key, so the agent sees optional parts
  // only when they have content.
  const payload = {
    schemaVersion: 1,
    draftId,
    kind,
    ...(brief?.trim() && { brief: brief.trim() }),
    evidence,
    ...(repairFeedback.length > 0 && { repairFeedback }),
    ...(resume && { resume }),
  }
  // A section that doesn't apply spreads an empty list and leaves no blank line. The JSON stays on
  // one line, as line breaks within its texts are escaped.
  return [
    "You are the DAZ Urezid Template_Designer. You make one user template of Vantelo from the look of a deck.",
    `Author exactly the kind "${kind}", and only from the evidence below: its colours, fonts, approved assets and the pictures of its slides, in which every text is replaced.`,
    "Do not reproduce business content of the source. Do not invent paths, commands, ids or further kinds of template.",
    "Brand and Style templates contain no page SVGs. Layout and Deck templates contain a reusable, content-neutral roster of SVG pages.",
    "Approved images are installed as ../images/<id><extension>, approved icons as ../icons/imported/<id><extension>.",
    ...(evidence.logo
      ? [
          `${evidence.logo} is the logo that the user has chosen: show it wherever the deck shows its own, or in a corner of every page.`,
        ]
      : []),
    "Reference only approved asset ids, and list every referenced id in approvedAssetIds.",
    ...(repairFeedback.length > 0
      ? ["Fix every finding in repairFeedback in this attempt, and do not repeat the structure that caused it."]
      : []),
    `designSpec begins with YAML front matter that contains exactly "kind: ${kind}" and "${kind}_id: ${draftId}".`,
    `It has no generic id field: ${kind}_id is required.`,
    `Below follow one top-level heading with the template's name, then colours with their hexadecimal values and uses, fonts, sizes, margins and what to avoid, in at most ${LONGEST_DESIGN_SPEC / KiB} KiB. Whoever draws a deck with the template reads this for every page.`,
    ...(hasPages(kind) ? pageContract(evidence) : []),
    ...resumeInstructions(resume, repairFeedback),
    completion(kind),
    JSON.stringify(payload),
  ].join("\n")
}

/**
 * Numbers come from the evidence: three pages on a canvas of 1280 by 720 give "Draw 3 pages" and
 * viewBox="0 0 1280 720".
 */
const pageContract = ({ canvas: { width, height }, pages }: AuthoringEvidence): readonly string[] => [
  `Draw ${pages.length} pages, numbered from 1 (totalPages: ${pages.length}), one for each page in the evidence: the same composition, grounds, forms, colours, fonts and sizes. role is its kind, such as cover, toc, section, content, data, comparison, process, timeline, case, summary or ending.`,
  `Each is one SVG with viewBox="0 0 ${width} ${height}" and at most ${LARGEST_TEMPLATE_PAGE / KiB} KiB. Its root declares data-pptx-page-role, data-pptx-master, data-pptx-master-name, data-pptx-layout and data-pptx-layout-name.`,
  "Every element directly in the root has an id, and every group there data-pptx-bounds.",
  'Whatever a deck replaces stands in a group <g id data-pptx-placeholder="title|subtitle|body|picture|chart|table|footer|date|slide-number" data-pptx-bounds> with exactly one direct child marked data-pptx-carrier="true": a text for texts, an image for pictures, a <g data-pptx-replace-with="chart|table"> with its JSON metadata for data. Placeholder groups are never nested. In the evidence, data-role tells what a text is for.',
  `An example picture is <image preserveAspectRatio="none" href="${EXAMPLE_PICTURE}"> with its place and size.`,
  `Its example words are short and neutral, such as "Title". Words that every deck keeps have ${FIXED}="true".`,
]

const resumeInstructions = (
  resume: AuthoringProgress | undefined,
  repairFeedback: readonly string[],
): readonly string[] => {
  // Without saved pages the page contract says enough. Kinds without pages come here with no
  // resume at all.
  if (!resume || resume.completedPages === 0) return []
  const { completedPages, totalPages, nextPageNumber } = resume
  const isComplete = completedPages === totalPages
  // Findings come before completeness: a full roster with a fault in page 2 must have that page
  // saved again, and not be published as it stands. With 2 of 3 pages saved, the agent mends first
  // and then goes on with page 3.
  if (repairFeedback.length > 0) {
    const rest = isComplete ? "then publish the roster" : `then continue the roster with page ${nextPageNumber}`
    return [`Pages 1 through ${completedPages} are saved. Save again only those that repairFeedback names, ${rest}.`]
  }
  // Here nothing is left to draw. This happens when a turn broke off between the last page and
  // publishing.
  if (isComplete) {
    return [
      `All ${totalPages} pages are already saved and validated: do not call ${SAVE}, and publish the roster directly.`,
    ]
  }
  return [
    `Pages 1 through ${completedPages} are saved and validated: do not generate or save them again.`,
    `Continue the roster with page ${nextPageNumber}.`,
  ]
}

/**
 * Kinds with pages have saved them one by one, so publishing carries only their count and an empty
 * list. The others hand over everything in one call. The adapter chooses the turn's options by the
 * same hasPages test, so both have to change together.
 */
const completion = (kind: TemplateAssetKind): string =>
  hasPages(kind)
    ? `Call ${SAVE} once per page in ascending pageNumber order. When a page is rejected, correct and retry only that page. After every page is saved, call ${PUBLISH} exactly once, with pageCount equal to the number of saved pages and pages: [].`
    : `Call ${PUBLISH} exactly once with the complete result. It is the only way to complete.`
