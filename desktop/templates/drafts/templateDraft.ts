/*
 * Computes each next state of a draft from the draft, the news and a time, without changing the
 * object given; storing it is left to the caller. The usual path is `analyzed`, `confirmed`,
 * `generated` and `validated`, with `withProgress` in between. `failed` and `paused` leave that
 * path, and `resumed` finds the way back from the status, `pausedFrom` and the warnings. The
 * warnings are thus more than a display: findings among them become the agent's repair feedback
 * and help decide where a retry begins.
 */
import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import { TEMPLATE_CANVAS_UNSUPPORTED, TEMPLATE_SLIDES_LEFT_OUT } from "@vantelo/contracts/templateIssueCodes"
import {
  type UserTemplateActivity,
  type UserTemplateDraft,
  type UserTemplateIssue,
  type UserTemplateResumableStatus,
  type UserTemplateStatus,
  userTemplateResumableStatusSchema,
} from "@vantelo/contracts/userTemplateDraft"
import { hasOnlyDegradableUserTemplateErrors } from "../validation/degradationKind.ts"
import { hasPages } from "../pages/hasPages.ts"
import { CHECK_FAILED, type Finding } from "../validation/validationFindings.ts"
import { MOST_TEMPLATE_PAGES } from "../pages/templateLimits.ts"
import type { TemplateAnalysis } from "../source/readTemplateSource.ts"
import { wrongState } from "./UserTemplateServiceError.ts"

/** The way of a draft: each function gives it in its next state. */

/** In these somebody works on it. Whoever stops the work pauses the draft. */
export const isBeingMade = ({ status }: UserTemplateDraft): boolean =>
  status === "ANALYZING" || status === "GENERATING" || status === "VALIDATING"

/**
 * Any status not listed counts as under way, also WAITING_BRIEF_CONFIRMATION, in which nobody
 * works on the draft. A new status would count so too until it is added here.
 */
const resting: readonly UserTemplateStatus[] = ["PAUSED", "FAILED", "WAITING_PUBLICATION"]

/** Only one draft at a time is anywhere else, as the database sees it too. */
export const isUnderWay = ({ status }: UserTemplateDraft): boolean => !resting.includes(status)

export const titles: Readonly<Record<TemplateAssetKind, string>> = {
  brand: "Brand template",
  style: "Style template",
  layout: "Layout template",
  deck: "Deck template",
}

/**
 * Takes the key out altogether and doesn't set it to undefined.
 */
const withoutActivity = ({ activity: _activity, ...draft }: UserTemplateDraft): UserTemplateDraft => draft

/**
 * Both times start equal. Reports then move lastActivityAt, while stageStartedAt stays.
 */
export const begun = (phase: UserTemplateActivity["phase"], at: string): UserTemplateActivity => ({
  phase,
  stageStartedAt: at,
  lastActivityAt: at,
})

/**
 * The two notices about shape and length stand first, so that the cut to 100 takes the last
 * analysis warnings and never them. Those are numbered from 1 by their place: the third is
 * TEMPLATE_ANALYSIS_WARNING_3. A count above 1000 is left out as a field and stands only in the
 * texts.
 */
export const analyzed = (
  draft: UserTemplateDraft,
  { slideCount, recommendedKind: kind, hasUsableShape, warnings, retainedContent }: TemplateAnalysis,
  at: string,
): UserTemplateDraft => ({
  ...withoutActivity(draft),
  status: "WAITING_BRIEF_CONFIRMATION",
  recommendation: {
    kind,
    title: titles[kind],
    rationale: `Based on ${slideCount} reusable source slides and the detected structural contract.`,
    evidence: [`${slideCount} reusable source slides`, "Repeated visual and structural patterns"],
    ...(slideCount <= 1000 && { slideCount }),
  },
  retainedContent: [...retainedContent],
  warnings: [
    ...(hasUsableShape ? [] : [otherShape]),
    ...(slideCount > MOST_TEMPLATE_PAGES ? [slidesLeftOut] : []),
    ...warnings.map((message, index) => ({
      severity: "warning" as const,
      code: `TEMPLATE_ANALYSIS_WARNING_${index + 1}`,
      message,
    })),
  ].slice(0, 100),
  updatedAt: at,
})

/**
 * `confirmed` finds this issue by its code and refuses kinds with pages, so the code is a switch
 * and not just a label.
 */
const otherShape: UserTemplateIssue = {
  severity: "warning",
  code: TEMPLATE_CANVAS_UNSUPPORTED,
  message: "The slides are neither 16:9 nor 4:3, so that new decks can have their look and not their pages",
}

const slidesLeftOut: UserTemplateIssue = {
  severity: "warning",
  code: TEMPLATE_SLIDES_LEFT_OUT,
  message: `Only the first ${MOST_TEMPLATE_PAGES} slides are used`,
}

/**
 * The kind that was chosen replaces the recommended one, so later steps find a single kind in the
 * draft.
 */
export const confirmed = (draft: UserTemplateDraft, kind: TemplateAssetKind, at: string): UserTemplateDraft => {
  const recommendation = requireRecommendation(draft)
  if (hasPages(kind) && draft.warnings.some(({ code }) => code === TEMPLATE_CANVAS_UNSUPPORTED)) {
    throw wrongState(otherShape.message)
  }
  return {
    ...draft,
    status: "GENERATING",
    recommendation: { ...recommendation, kind },
    // A style has no pictures of its own.
    ...(kind === "style" && { retainedContent: [] }),
    activity: begun("PREPARING_TEMPLATE", at),
    updatedAt: at,
  }
}

export const requireRecommendation = ({ recommendation }: UserTemplateDraft) => {
  if (!recommendation) throw wrongState("Template recommendation is unavailable")
  return recommendation
}

/** What the agent has told of itself. */
export interface AuthoringReport {
  readonly phase: UserTemplateActivity["phase"]
  readonly lastActivityAt: string
  /**
   * Left out, not undefined, when a report has no count: an explicit undefined would overwrite the
   * earlier number in `withProgress`.
   */
  readonly completedPages?: number
  readonly totalPages?: number
}

/**
 * The order of the spreads matters. An existing stageStartedAt wins over updatedAt, and the report
 * wins over both. After a report of 2 of 3 pages, one with only phase and time keeps those
 * numbers.
 */
export const withProgress = (draft: UserTemplateDraft, report: AuthoringReport): UserTemplateDraft => ({
  ...draft,
  activity: { stageStartedAt: draft.updatedAt, ...draft.activity, ...report },
  updatedAt: report.lastActivityAt,
})

export const generated = (draft: UserTemplateDraft, at: string): UserTemplateDraft => {
  // The agent's last sign of life counts as the start of the check; the given time serves only
  // when there was no activity.
  const time = draft.activity?.lastActivityAt ?? at
  return { ...draft, status: "VALIDATING", activity: begun("VALIDATING_TEMPLATE", time), updatedAt: time }
}

/**
 * `validated` writes this prefix; `findingsOf` and `conventional` recognise findings by it. If it
 * changed, findings in drafts already stored would no longer be found.
 */
const FINDING = "TEMPLATE_VALIDATION_ERROR_"

/** They stay until another check has judged the template, whatever breaks off until then. */
const findingsOf = ({ warnings }: UserTemplateDraft): readonly UserTemplateIssue[] =>
  warnings.filter((issue) => isError(issue) && issue.code.startsWith(FINDING))

/** What the checker found is for the agent to mend. All else that can go wrong isn't. */
export const repairFeedbackOf = (draft: UserTemplateDraft): readonly string[] =>
  findingsOf(draft).map(({ message }) => message)

export const validated = (
  draft: UserTemplateDraft,
  { passed, issues }: { readonly passed: boolean; readonly issues: readonly Finding[] },
  at: string,
): UserTemplateDraft => {
  // One count runs over errors and warnings together: a warning followed by an error gives
  // TEMPLATE_VALIDATION_WARNING_1 and TEMPLATE_VALIDATION_ERROR_2.
  const coded = issues.map(({ severity, message }, index): UserTemplateIssue => ({
    severity,
    code: `${severity === "warning" ? "TEMPLATE_VALIDATION_WARNING_" : FINDING}${index + 1}`,
    message: message.slice(0, 1000),
  }))
  // Its code lacks the prefix of findings, so it never reaches the agent as repair feedback.
  const blocked: UserTemplateIssue = {
    severity: "error",
    code: "TEMPLATE_VALIDATION_BLOCKED",
    message: CHECK_FAILED,
  }
  // What could be mended has been. Another check alone would find the same.
  const needsMore = !passed && hasOnlyDegradableUserTemplateErrors(coded)
  // A message that begins with CHECK_FAILED tells that the check itself broke down. It says
  // nothing about the template, so the findings of the check before stay open.
  const isJudged = passed || !issues.some(({ message }) => message.startsWith(CHECK_FAILED))
  const earlier = [...draft.warnings.filter((issue) => !isError(issue)), ...(isJudged ? [] : findingsOf(draft))]
  const all = [...earlier, ...coded, ...(needsMore ? [blocked] : [])]
  // Errors keep their place in a list that is too long.
  const [errors, warnings] = [all.filter(isError), all.filter((issue) => !isError(issue))]
  // Decides only which issues stay; their order is still that of the whole list. With 30 errors
  // and 90 warnings, all of different wording, the errors and the first 70 warnings remain. The
  // set compares objects by identity, so they mustn't be copied in between.
  const kept = new Set([...errors, ...warnings].slice(0, 100))
  return {
    ...withoutActivity(draft),
    status: passed ? "WAITING_PUBLICATION" : "FAILED",
    warnings: firstOfEachMessage(all).filter((issue) => kept.has(issue)),
    updatedAt: at,
  }
}

const isError = ({ severity }: UserTemplateIssue) => severity === "error"

/**
 * Only the wording counts. The same warning may be number 1 in one check and number 2 in the next,
 * and would otherwise pile up with each check.
 */
const firstOfEachMessage = (issues: readonly UserTemplateIssue[]): UserTemplateIssue[] =>
  issues.filter(({ message }, index) => issues.findIndex((other) => other.message === message) === index)

export interface DraftFailure {
  readonly code: string
  readonly message: string
  /** Whether people shall see how far it had come. */
  readonly retainActivity?: boolean
}

/**
 * The failure stands first, so the cut to 100 can't take it. Open findings follow it, so that a
 * retry after a lost connection, say, still tells the agent what to mend.
 */
export const failed = (
  draft: UserTemplateDraft,
  { code, message, retainActivity }: DraftFailure,
  at: string,
): UserTemplateDraft => {
  // Only what has passed the check is tried out.
  const open = code === "TEMPLATE_PREVIEW_FAILED" ? [] : findingsOf(draft)
  return {
    ...(retainActivity ? draft : withoutActivity(draft)),
    status: "FAILED",
    warnings: [{ severity: "error" as const, code, message }, ...open].slice(0, 100),
    updatedAt: at,
  }
}

export const paused = (draft: UserTemplateDraft, at: string): UserTemplateDraft => {
  const { status } = draft
  // Pausing twice changes nothing: pausedFrom and the time of the first pause stay.
  if (status === "PAUSED") return draft
  // A status from which no work can resume gives undefined here, and the draft is refused before
  // it could be stored without a way back.
  const pausedFrom = userTemplateResumableStatusSchema.safeParse(status).data
  if (!pausedFrom) throw wrongState(`Cannot pause a template in ${status}`)
  return { ...withoutActivity(draft), status: "PAUSED", pausedFrom, updatedAt: at }
}

/**
 * What isn't listed begins with PREPARING_TEMPLATE, so a resumed GENERATING starts in the same
 * phase as after `confirmed`.
 */
const phases: Partial<Record<UserTemplateStatus, UserTemplateActivity["phase"]>> = {
  ANALYZING: "ANALYZING_SOURCE",
  VALIDATING: "VALIDATING_TEMPLATE",
}

export const resumed = (draft: UserTemplateDraft, at: string): UserTemplateDraft => {
  const { pausedFrom: _pausedFrom, ...rest } = draft
  // Works on the whole draft, as it needs the pausedFrom that was just taken out of `rest`. It
  // throws for a draft that is neither paused nor failed.
  const status = retryStatus(draft)
  return {
    ...rest,
    status,
    warnings: normalizePersistedValidationWarnings(draft).warnings,
    activity: begun(phases[status] ?? "PREPARING_TEMPLATE", at),
    updatedAt: at,
  }
}

const retryStatus = ({
  status,
  pausedFrom,
  recommendation,
  warnings,
}: UserTemplateDraft): UserTemplateResumableStatus => {
  // A paused draft goes back to where it was. A failed one is placed by what it has: without a
  // recommendation the analysis has to run again, with only degradable errors the check is enough,
  // and otherwise the agent has to draw again.
  if (status === "PAUSED" && pausedFrom) return pausedFrom
  if (status !== "FAILED") throw wrongState("Template is not paused or failed")
  if (!recommendation) return "ANALYZING"
  return hasOnlyDegradableUserTemplateErrors(warnings) ? "VALIDATING" : "GENERATING"
}

/**
 * Anchored at both ends, so that it matches the prefix with a number and nothing after it.
 */
const conventional = new RegExp(`^${FINDING}\\d+$`)

/** Drafts of earlier versions call a warning of today an error. */
export const normalizePersistedValidationWarnings = (draft: UserTemplateDraft): UserTemplateDraft => ({
  ...draft,
  warnings: draft.warnings.map((issue) => {
    const { severity, code, message } = issue
    const isWarning = message.includes("missing conventional placeholder")
    // All three signs must agree, or the issue stays as it is. The number is kept:
    // TEMPLATE_VALIDATION_ERROR_4 becomes TEMPLATE_VALIDATION_WARNING_4. A second pass changes
    // nothing, as the severity is then no longer error.
    if (severity !== "error" || !conventional.test(code) || !isWarning) return issue
    return { ...issue, severity: "warning", code: code.replace("_ERROR_", "_WARNING_") }
  }),
})
