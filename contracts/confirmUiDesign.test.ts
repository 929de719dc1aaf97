import { expect, it } from "vitest"
import {
  colorChoiceSchema,
  designDirectionSchema,
  finalConfirmPayloadSchema,
  localizedCandidateSchema,
  stage2RecommendationsResponseSchema,
} from "./confirmUiDesign.ts"
import { finalPayload, stage2Recommendations } from "./testing/confirmUiDocuments.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"

const strategy = { rendering: "photo" }

it.each([
  ["as it was drafted", {}, []],
  ["with web images twice", { image_usage: ["web", "web"] }, []],
  ["without a word on images", { image_usage: [] }, ["image_usage"]],
  ["with no images and some", { image_usage: ["none", "web"] }, ["image_usage: image_usage 'none' must be exclusive"]],
  [
    "with AI images and a strategy for them",
    { image_usage: ["ai"], image_ai_path: "api", image_strategy: strategy },
    [],
  ],
  [
    "with AI images and no strategy",
    { image_usage: ["ai"], image_ai_path: "api" },
    [": AI image usage requires image_ai_path and image_strategy"],
  ],
  [
    "with a strategy for no AI images",
    { image_strategy: strategy },
    [": AI image controls require image_usage to include 'ai'"],
  ],
  [
    "with a rendering of its own and no word on it",
    { image_usage: ["ai"], image_ai_path: "api", image_strategy: { rendering: "custom", behavior: " " } },
    ["image_strategy.behavior: custom rendering requires behavior"],
  ],
  [
    "refined and split, its depth left open",
    { design_spec_depth: undefined, generation_mode: "split", refine_spec: true },
    [],
  ],
  [
    "refined, but brief",
    { design_spec_depth: "brief", refine_spec: true },
    ["design_spec_depth: brief design_spec_depth is incompatible with split or refinement"],
  ],
  [
    "with choices of its own and no word on them",
    { mode: " custom ", visual_style: "custom", visual_style_behavior: " " },
    [
      "mode_behavior: mode_behavior is required for a custom selection",
      "visual_style_behavior: visual_style_behavior is required for a custom selection",
    ],
  ],
  ["without a language", { primary_language: undefined }, ["primary_language"]],
])("a confirmed design %s", (_, changes, issues) => {
  expect(issuesOf(finalConfirmPayloadSchema, changed(finalPayload, changes))).toEqual(issues)
})

const tooBrief = "design_spec_depth: brief design_spec_depth requires continuous generation without refinement"
const noPath = "recommend.image_ai_path: AI usage requires image_ai_path"

it.each([
  ["as the UI sends it", {}, []],
  ["refined, its depth left open", { "refine_spec.value": true }, []],
  ["brief and refined", { "refine_spec.value": true, design_spec_depth: { value: "brief" } }, [tooBrief]],
  ["brief and split", { "recommend.generation_mode": "split", design_spec_depth: { value: "brief" } }, [tooBrief]],
  ["with AI images and no way to make them", { "recommend.image_usage": "ai" }, [noPath]],
  ["with AI images among none", { "recommend.image_usage": ["none", "ai"] }, [noPath]],
  [
    "with two directions of one id",
    { "design_directions.candidates.2.id": "a" },
    ["design_directions.candidates: direction ids must be unique"],
  ],
  ["with a fourth direction chosen", { "design_directions.selected": 3 }, ["design_directions.selected"]],
  [
    "with two directions",
    { "design_directions.candidates": stage2Recommendations.design_directions.candidates.slice(1) },
    ["design_directions.candidates"],
  ],
])("a recommended design %s", (_, changes, issues) => {
  expect(issuesOf(stage2RecommendationsResponseSchema, changed(stage2Recommendations, changes))).toEqual(issues)
})

it.each([
  ["with sizes and without a note", { "typography.sizes": {} }, []],
  ["with a known mode", { mode: "pyramid" }, ["mode"]],
  [
    "without texts",
    { name_en: "   ", visual_style_behavior_zh: undefined, "image_strategy.mood": "" },
    [
      "name: localized name is required",
      "visual_style_behavior: localized visual_style_behavior is required",
      "image_strategy.mood: localized mood is required",
    ],
  ],
])("a design direction %s", (_, changes, issues) => {
  const [direction] = stage2Recommendations.design_directions.candidates
  expect(issuesOf(designDirectionSchema, changed(direction ?? {}, changes))).toEqual(issues)
})

it("the wording of a custom choice needs a name and a behaviour", () => {
  expect(issuesOf(localizedCandidateSchema, {})).toEqual([
    ": localized name is required",
    ": localized behavior is required",
  ])
})

it("colours described in words win over a palette", () => {
  const { palette } = finalPayload.color as { palette: object }
  const read = (choice: object) => Object.keys(colorChoiceSchema.parse(choice))
  expect(read({ name: "custom", custom: "Like the sea", palette })).toEqual(["name", "custom"])
  expect(read({ name: "custom", palette })).toEqual(["name", "palette"])
})
