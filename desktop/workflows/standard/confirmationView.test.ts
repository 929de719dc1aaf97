import type { ConfirmationRecord } from "@vantelo/contracts/confirmation"
import type { Stage1Recommendations } from "@vantelo/contracts/confirmUiStrategy"
import { readLocalized } from "@vantelo/contracts/localizedText"
import { templateAdaptationBehavior, templateAdaptationPolicies } from "@vantelo/contracts/templateAdaptation"
import { stage1Recommendations, stage2Recommendations } from "@vantelo/contracts/testing/confirmUiDocuments"
import { exampleBinding, exampleProject } from "@vantelo/contracts/testing/exampleProject"
import { someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { confirmationView, finalDraft, unboundDefaultTemplateKeys } from "./confirmationView.ts"
import { builtInDirections, templateDirections } from "./designDirections.ts"

const library = (kind: "brand" | "style" | "layout" | "deck", id: string) => ({
  ...{
    key: `library:${kind}:${id}`,
    source: "library" as const,
    kind,
    id,
    label: id,
    summary: "",
    workspace_root: "/",
  },
})
const own = (position: number, kind: "brand" | "deck") => ({
  key: `explicit:${position}:${kind}`,
  source: "explicit" as const,
  kind,
  label: "Design",
  workspace_root: `/templates/${position}`,
})
const offering = (explicit: Stage1Recommendations["template_options"]["explicit"], preselected_keys: string[]) => ({
  ...stage1Recommendations,
  template_options: {
    ...stage1Recommendations.template_options,
    library: { brand: [], style: [], layout: [], deck: [library("deck", "plain")] },
    explicit,
    preselected_keys,
  },
})

const ownTemplate = { kind: "brand", label: "Quarterly", workspaceRoot: "/templates/1" } as const

const view = (recommendation: Stage1Recommendations, fields: object, templates = [ownTemplate]) => {
  const opened = { id: "1", projectId: "p", projectRevision: 3, createdAt: someTime, status: "PENDING" as const }
  const record: ConfirmationRecord = { ...opened, stage: "stage1", recommendation }
  const shown = confirmationView({ ...exampleProject, ...fields }, record, "c".repeat(43), templates)
  if (shown.stage !== "stage1") throw new Error("The view has another stage")
  return shown
}

describe("the question for the strategy", () => {
  const recommendation = offering([own(1, "brand")], ["explicit:1:brand"])

  it("offers templates by their names, without telling where they lie, and none that was deleted", () => {
    const offered = view(recommendation, {})
    expect(offered.draft.template_selection.selection_keys).toEqual(["explicit:1:brand"])
    const { explicit, library: shipped } = offered.recommendation.template_options
    expect(explicit).toMatchObject([{ bundle: "explicit:1", label: "Quarterly" }])
    expect(shipped.deck).toMatchObject([{ key: "library:deck:plain" }])
    expect(JSON.stringify(offered)).not.toContain("/templates")
    const without = view(recommendation, {}, [])
    expect(without.draft.template_selection).toEqual({ mode: "free_design", selection_keys: [] })
    expect(without.recommendation.template_options.explicit).toEqual([])
  })

  it("keeps a project to the template that it was made with", () => {
    const { draft } = view(recommendation, { template: exampleBinding })
    expect(draft.template_selection).toEqual({ mode: "templates", selection_keys: ["library:deck:plain"] })
    const gone = { ...exampleBinding, key: "library:deck:gone" }
    expect(() => view(recommendation, { template: gone })).toThrow("missing from the runtime recommendation")
  })

  it("chooses no whole deck by itself", () => {
    const explicit = [own(1, "brand"), own(1, "deck"), own(2, "brand")]
    const keys = ["library:deck:plain", ...explicit.map(({ key }) => key)]
    expect(unboundDefaultTemplateKeys(offering(explicit, keys))).toEqual(["explicit:2:brand"])
  })
})

describe("the question for the look", () => {
  const asked = (candidates: typeof builtInDirections, more: object = {}) =>
    finalDraft(exampleProject, {
      ...stage2Recommendations,
      design_directions: { selected: 1, candidates: [...candidates] },
      ...more,
    })

  it("has three answers that differ in colours, fonts and words, in both languages", () => {
    const differing = (facts: (direction: (typeof builtInDirections)[number]) => unknown) =>
      expect(new Set(builtInDirections.map((direction) => JSON.stringify(facts(direction)))).size).toBe(3)
    differing(({ color }) => color.palette)
    differing(({ typography }) => typography.heading)
    for (const language of ["en", "zh-CN"]) {
      differing((direction) => readLocalized(direction, "name", language))
      const words = JSON.stringify(
        builtInDirections.map((each) => readLocalized(each, "visual_style_behavior", language)),
      )
      expect(/\p{Script=Han}/u.test(words)).toBe(language !== "en")
    }
    expect(asked(builtInDirections)).toMatchObject({ color: builtInDirections[1]!.color, image_usage: ["none"] })
  })

  it("with templates is how closely the slides follow them", () => {
    const draft = asked(templateDirections, { template_application: { value: "All of them" } })
    expect(draft.mode_behavior).toBe(templateAdaptationBehavior(templateAdaptationPolicies[1]!))
    expect(draft.color).toMatchObject({ name: "custom" })
  })
})
