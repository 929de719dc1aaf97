import { templateAdaptationBehavior, templateAdaptationPolicies } from "@vantelo/contracts/templateAdaptation"
import { describe, expect, it } from "vitest"
import type { TemplatePageRole } from "./templateCandidate.ts"
import { readTemplateAdaptation, selectTemplateAdaptationCandidates } from "./templateAdaptation.ts"

const [faithful] = templateAdaptationPolicies
const behavior = templateAdaptationBehavior(faithful!)

describe("a way to follow a template", () => {
  it("is found again in a confirmed design, and nowhere else", () => {
    for (const policy of templateAdaptationPolicies) {
      expect(readTemplateAdaptation(templateAdaptationBehavior(policy))).toBe(policy)
    }
    expect(readTemplateAdaptation("Few words")).toBeUndefined()
    for (const text of [`\n${behavior}`, `${behavior}\n${behavior}`, "[vantelo-template-adaptation:other]\n"]) {
      expect(() => readTemplateAdaptation(text)).toThrow("invalid or unsupported")
    }
  })

  /** Each page is its name, its role and its room, such as "a content 5". */
  it.each([
    ["template-faithful", "timeline", ["a content 5", "b - 5"], ["a"]],
    ["template-faithful", "cover", ["a content 5", "b - 5"], ["b"]],
    ["template-faithful", "ending", ["a content 5", "b content 5"], ["a", "b"]],
    ["template-faithful", "data", ["e data 1", "d data 2", "c data 3", "b data 4"], ["e", "d", "c"]],
    ["template-dense-fit", "content", ["a content 5", "c content 5", "b content 3", "d content 7"], ["d"]],
    ["template-dense-fit", "content", ["c content 5", "a content 5", "b content 3"], ["a", "c"]],
  ] as const)("%s builds a page of the type %s on those of %j that fit best", (id, pageType, pages, wanted) => {
    const candidates = pages.map((page) => {
      const [relative = "", role, slots] = page.split(" ")
      return {
        relative,
        content: "",
        role: role === "-" ? undefined : (role as TemplatePageRole),
        slots: Number(slots),
      }
    })
    const found = selectTemplateAdaptationCandidates({ id }, candidates, pageType)
    expect(found.map(({ relative }) => relative)).toEqual(wanted)
  })
})
