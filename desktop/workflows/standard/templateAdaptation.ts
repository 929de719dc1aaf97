import {
  TEMPLATE_ADAPTATION_MARKER,
  templateAdaptationMarker,
  templateAdaptationPolicies,
  type TemplateAdaptationPolicy,
} from "@vantelo/contracts/templateAdaptation"

/** A page of an installed template, on which a page of the deck may be built. */
export interface TemplatePageCandidate {
  /** Below the project's folder of templates. */
  readonly relative: string
  readonly content: string
  readonly role?: string | undefined
  /** How many texts it has room for. */
  readonly slots: number
}

const MOST_CANDIDATES = 3

/** The policy that a confirmed solution names in its first line. Other designs name none. */
export const readTemplateAdaptation = (text: string | undefined): TemplateAdaptationPolicy | undefined => {
  if (!text?.includes(TEMPLATE_ADAPTATION_MARKER)) return undefined
  const policy = templateAdaptationPolicies.find((each) => text.startsWith(`${templateAdaptationMarker(each)}\n`))
  if (policy && text.lastIndexOf(TEMPLATE_ADAPTATION_MARKER) === 0) return policy
  throw new Error("Template adaptation policy is invalid or unsupported")
}

/** These need a page of their own kind, and no other does. */
const withoutSubstitute: ReadonlySet<string> = new Set(["cover", "content", "ending"])

/** The pages of the template that fit a page of the outline best, at most three. */
export const selectTemplateAdaptationCandidates = (
  { id }: Pick<TemplateAdaptationPolicy, "id">,
  candidates: readonly TemplatePageCandidate[],
  pageType: string,
): readonly TemplatePageCandidate[] => {
  const withRole = (role: string | undefined) => candidates.filter((candidate) => candidate.role === role)
  const pools = [withRole(pageType), withoutSubstitute.has(pageType) ? [] : withRole("content"), withRole(undefined)]
  const usable = pools.find((pool) => pool.length > 0) ?? candidates
  if (id !== "template-dense-fit") return usable.slice(0, MOST_CANDIDATES)
  const most = Math.max(...usable.map(({ slots }) => slots))
  return usable
    .filter(({ slots }) => slots === most)
    .toSorted((one, other) => one.relative.localeCompare(other.relative))
    .slice(0, MOST_CANDIDATES)
}
