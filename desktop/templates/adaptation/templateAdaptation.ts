import {
  TEMPLATE_ADAPTATION_MARKER,
  templateAdaptationMarker,
  templateAdaptationPolicies,
  type TemplateAdaptationPolicy,
} from "@vantelo/contracts/templateAdaptation"
import type { TemplateCandidate } from "./templateCandidate.ts"

const MOST_CANDIDATES = 3

/** The way to follow a template that a confirmed solution has chosen. */
export const readTemplateAdaptation = (text: string | undefined): TemplateAdaptationPolicy | undefined => {
  if (!text?.includes(TEMPLATE_ADAPTATION_MARKER)) return undefined
  const policy = templateAdaptationPolicies.find((each) => text.startsWith(`${templateAdaptationMarker(each)}\n`))
  if (policy && text.lastIndexOf(TEMPLATE_ADAPTATION_MARKER) === 0) return policy
  throw new Error("Template adaptation policy is invalid or unsupported")
}

/** Pages of these types can be built on one for any content. */
const likeContent: ReadonlySet<string> = new Set([
  ...["toc", "section", "data", "comparison", "process", "timeline", "case", "summary", "custom"],
])

/** The pages of a template on which one of this type can be built, the fitting ones first found. */
const candidatesFor = (candidates: readonly TemplateCandidate[], pageType: string): readonly TemplateCandidate[] => {
  const exact = candidates.filter(({ role }) => role === pageType)
  const generic = likeContent.has(pageType) ? candidates.filter(({ role }) => role === "content") : []
  const unnamed = candidates.filter(({ role }) => role === undefined)
  return [exact, generic, unnamed].find((pool) => pool.length > 0) ?? candidates
}

/** A few of them. Who wants to show much gets those with the most room. */
export const selectTemplateAdaptationCandidates = (
  policy: Pick<TemplateAdaptationPolicy, "id"> | undefined,
  candidates: readonly TemplateCandidate[],
  pageType: string,
): readonly TemplateCandidate[] => {
  const usable = candidatesFor(candidates, pageType)
  if (policy?.id !== "template-dense-fit") return usable.slice(0, MOST_CANDIDATES)
  const most = Math.max(...usable.map(({ slots }) => slots))
  return usable
    .filter(({ slots }) => slots === most)
    .toSorted((one, other) => one.relative.localeCompare(other.relative))
    .slice(0, MOST_CANDIDATES)
}
