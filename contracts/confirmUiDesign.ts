import * as z from "zod"
import {
  communicationFields,
  communicationRecommendationFields,
  proseRecommendation,
  recommendedValueSchema,
} from "./confirmUiStrategy.ts"
import { allDifferent, hexColorSchema, nonEmptyString } from "./conventions.ts"
import { hasLocalized, hasText, localizedFields, type LocalizedText } from "./localizedText.ts"

/** The final stage of the confirmation UI: the user settles how the deck looks and how it is generated. */

const optionalText = z.string().optional()

export const hexColor = hexColorSchema

export type Palette = z.infer<typeof paletteSchema>
export const paletteSchema = z.object({
  background: hexColor,
  secondary_bg: hexColor,
  primary: hexColor,
  accent: hexColor,
  secondary_accent: hexColor,
  body_text: hexColor,
})

/** Colours described in words, or else a palette. */
export const colorChoiceSchema = z.union([
  z.object({ name: z.literal("custom"), custom: nonEmptyString }),
  z.object({ name: optionalText, palette: paletteSchema }),
])

export type FontChoice = z.infer<typeof fontChoiceSchema>
export const fontChoiceSchema = z.object({
  primary: nonEmptyString,
  english: nonEmptyString.optional(),
  /** The list of families as a style sheet writes it. */
  css: nonEmptyString,
})

const fontSize = z.number().positive()

export const typographyChoiceSchema = z.object({
  name: optionalText,
  heading: fontChoiceSchema,
  body: fontChoiceSchema,
  body_size: fontSize,
  body_size_unit: z.literal("px").optional(),
  sizes: z.object({ title: fontSize, subtitle: fontSize, annotation: fontSize }),
})

export const imageUsageIdSchema = z.enum(["ai", "web", "provided", "placeholder", "none"])

export const imageUsageSchema = z
  .array(imageUsageIdSchema)
  .min(1)
  .refine((usages) => !usages.includes("none") || usages.length === 1, {
    message: "image_usage 'none' must be exclusive",
  })

export type ImageStrategy = z.infer<typeof imageStrategySchema>
export const imageStrategySchema = z.object({
  name: optionalText,
  rendering: nonEmptyString,
  visual: optionalText,
  mood: optionalText,
  behavior: optionalText,
})

/** Reports each text that no language has, at its own key or at the record itself. */
const requireLocalized =
  <const Key extends string>(keys: readonly Key[], place: (key: Key) => string[]) =>
  (record: LocalizedText<Key>, context: z.RefinementCtx) => {
    for (const key of keys) {
      if (!hasLocalized(record, key)) {
        context.addIssue({ code: "custom", path: place(key), message: `localized ${key} is required` })
      }
    }
  }

const localizedCandidateFields = { ...localizedFields("name"), ...localizedFields("behavior") }
const requireCandidateTexts = requireLocalized(["name", "behavior"], () => [])

/** The UI's own wording for a custom choice. */
export const localizedCandidateSchema = z.object(localizedCandidateFields).superRefine(requireCandidateTexts)

export const designSpecDepthSchema = z.enum(["brief", "complete"])

export const stage2RecommendSchema = z.object({
  delivery_purpose: optionalText,
  mode: optionalText,
  visual_style: optionalText,
  image_usage: z.union([imageUsageIdSchema, z.array(imageUsageIdSchema)]).optional(),
  image_ai_path: nonEmptyString.optional(),
  generation_mode: nonEmptyString,
})

const requireDirectionTexts = requireLocalized(["name", "mode_behavior", "visual_style_behavior"], (key) => [key])
const requireImageTexts = requireLocalized(["name", "visual", "mood", "behavior"], (key) => ["image_strategy", key])

/** One of the three directions that the UI recommends. */
export type DesignDirection = z.infer<typeof designDirectionSchema>
export const designDirectionSchema = z
  .object({
    id: nonEmptyString,
    ...localizedFields("name"),
    ...localizedFields("note"),
    mode: z.literal("custom"),
    ...localizedFields("mode_behavior"),
    visual_style: z.literal("custom"),
    ...localizedFields("visual_style_behavior"),
    icons: nonEmptyString,
    color: z.object({ name: optionalText, palette: paletteSchema }),
    typography: typographyChoiceSchema.omit({ sizes: true }),
    image_strategy: z.object({
      ...localizedFields("name"),
      rendering: z.literal("custom"),
      ...localizedFields("visual"),
      ...localizedFields("mood"),
      ...localizedFields("behavior"),
    }),
  })
  .superRefine(requireDirectionTexts)
  .superRefine(({ image_strategy }, context) => requireImageTexts(image_strategy, context))

export const stage2RecommendationsResponseBaseSchema = z.object({
  stage: z.literal("stage2"),
  lang: optionalText,
  primary_language: nonEmptyString,
  recommend: stage2RecommendSchema,
  page_count: proseRecommendation,
  image_notes: proseRecommendation.optional(),
  proactive_speaker_notes: recommendedValueSchema(z.boolean()).optional(),
  proactive_custom_animations: recommendedValueSchema(z.boolean()).optional(),
  proactive_narration_audio: recommendedValueSchema(z.boolean()).optional(),
  refine_spec: recommendedValueSchema(z.boolean()),
  design_spec_depth: recommendedValueSchema(designSpecDepthSchema).optional(),
  custom_candidates: z
    .object({
      mode: localizedCandidateSchema,
      visual_style: localizedCandidateSchema,
      image_strategy: z
        .object({ ...localizedCandidateFields, rendering: z.literal("custom") })
        .superRefine(requireCandidateTexts)
        .optional(),
    })
    .optional(),
  design_directions: z.object({
    /** The index of the recommended direction. */
    selected: z.int().min(0).max(2),
    candidates: z.array(designDirectionSchema).length(3),
  }),
  /** How the confirmed templates apply to the pages. */
  template_application: proseRecommendation.optional(),
  ...communicationRecommendationFields,
})

export type Stage2Recommendations = z.infer<typeof stage2RecommendationsResponseSchema>
export const stage2RecommendationsResponseSchema = stage2RecommendationsResponseBaseSchema
  .refine(({ design_directions }) => allDifferent(design_directions.candidates.map(({ id }) => id)), {
    path: ["design_directions", "candidates"],
    message: "direction ids must be unique",
  })
  .refine(
    ({ design_spec_depth, recommend, refine_spec }) =>
      design_spec_depth?.value !== "brief" || (recommend.generation_mode !== "split" && !refine_spec.value),
    {
      path: ["design_spec_depth"],
      message: "brief design_spec_depth requires continuous generation without refinement",
    },
  )
  .refine(({ recommend }) => ![recommend.image_usage].flat().includes("ai") || recommend.image_ai_path !== undefined, {
    path: ["recommend", "image_ai_path"],
    message: "AI usage requires image_ai_path",
  })

export const finalConfirmPayloadBaseSchema = z.object({
  stage: z.literal("final"),
  ...communicationFields,
  primary_language: nonEmptyString,
  page_count: z.string(),
  mode: nonEmptyString,
  mode_behavior: optionalText,
  visual_style: nonEmptyString,
  visual_style_behavior: optionalText,
  color: colorChoiceSchema,
  icons: nonEmptyString,
  typography: typographyChoiceSchema,
  delivery_purpose: optionalText,
  image_usage: imageUsageSchema,
  image_notes: optionalText,
  image_ai_path: nonEmptyString.optional(),
  image_strategy: imageStrategySchema.optional(),
  proactive_speaker_notes: z.boolean(),
  proactive_custom_animations: z.boolean(),
  proactive_narration_audio: z.boolean(),
  generation_mode: nonEmptyString,
  refine_spec: z.boolean(),
  design_spec_depth: designSpecDepthSchema.default("complete"),
  template_application: optionalText,
})

type FinalPayload = z.infer<typeof finalConfirmPayloadBaseSchema>

export interface FinalRule {
  readonly holds: (payload: FinalPayload) => boolean
  readonly path: readonly (keyof FinalPayload | keyof ImageStrategy)[]
  readonly message: string
}

/** A choice of "custom" must be described in words. */
export const requireCustomBehavior = (choice: "mode" | "visual_style"): FinalRule => {
  const behavior = `${choice}_behavior` as const
  return {
    holds: (payload) => payload[choice] !== "custom" || hasText(payload[behavior]),
    path: [behavior],
    message: `${behavior} is required for a custom selection`,
  }
}

const finalRules: readonly FinalRule[] = [
  requireCustomBehavior("mode"),
  requireCustomBehavior("visual_style"),
  {
    holds: ({ design_spec_depth, generation_mode, refine_spec }) =>
      design_spec_depth !== "brief" || (generation_mode !== "split" && !refine_spec),
    path: ["design_spec_depth"],
    message: "brief design_spec_depth is incompatible with split or refinement",
  },
  {
    holds: ({ image_usage, image_ai_path, image_strategy }) =>
      !image_usage.includes("ai") || (image_ai_path !== undefined && image_strategy !== undefined),
    path: [],
    message: "AI image usage requires image_ai_path and image_strategy",
  },
  {
    holds: ({ image_usage, image_ai_path, image_strategy }) =>
      image_usage.includes("ai") || (image_ai_path === undefined && image_strategy === undefined),
    path: [],
    message: "AI image controls require image_usage to include 'ai'",
  },
  {
    holds: ({ image_strategy }) => image_strategy?.rendering !== "custom" || hasText(image_strategy.behavior),
    path: ["image_strategy", "behavior"],
    message: "custom rendering requires behavior",
  },
]

/** The rules of the final payload, which its result keeps as well. */
export const validateFinalPayload = (payload: FinalPayload, context: z.RefinementCtx) => {
  for (const { holds, path, message } of finalRules) {
    if (!holds(payload)) context.addIssue({ code: "custom", path: [...path], message })
  }
}

export type FinalConfirmPayload = z.infer<typeof finalConfirmPayloadSchema>
export const finalConfirmPayloadSchema = finalConfirmPayloadBaseSchema.superRefine(validateFinalPayload)
