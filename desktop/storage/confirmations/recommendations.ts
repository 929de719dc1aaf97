/*
 * Builds the plain objects behind three steps of the confirmation UI: the choice of templates, the
 * strategy questions and the design questions. Project settings and the agent's strategy fill the
 * first stage as suggestions. The user's result of that stage is then copied into the second, so
 * that it builds on what was answered and not on what was suggested. The functions keep no state
 * and write nothing themselves.
 */
import type { StrategistResult } from "@vantelo/contracts/confirmUi"
import {
  stage2RecommendationsResponseSchema,
  type DesignDirection,
  type Stage2Recommendations,
} from "@vantelo/contracts/confirmUiDesign"
import type { Stage1Recommendations, TemplateOptions } from "@vantelo/contracts/confirmUiStrategy"
import type { ProjectSnapshot } from "@vantelo/contracts/project"

/** The documents from which the confirmation UI asks its questions. Their keys are written in this order. */

/** What the agent has read out of the sources. */
export interface PresentationStrategy {
  readonly audience: string
  readonly communicationIntent: string
  readonly audienceOutcome: string
  readonly coreMessage: string
  readonly deliveryContext: string
  readonly artifactAfterlife: string
}

export type Stage1Result = Extract<StrategistResult, { stage: "stage1" }>

/** The UI's own texts exist in these two languages, whichever the deck is written in. */
const displayLanguage = (language: string) => (language.toLowerCase().startsWith("zh") ? "zh" : "en")

/**
 * Having at least one workspace root makes templates the default mode; an empty list means free
 * design. A language such as "zh-CN" gives "zh" for the UI, while "ja" gives "en".
 */
export const templateOptions = ({ language }: ProjectSnapshot, workspaceRoots: readonly string[]) =>
  ({
    schema_version: 1,
    phase: "template",
    lang: displayLanguage(language),
    default_mode: workspaceRoots.length > 0 ? "templates" : "free_design",
    explicit_workspace_roots: workspaceRoots,
  }) satisfies Partial<TemplateOptions> & { explicit_workspace_roots: readonly string[] }

/**
 * The strategy's camelCase fields become the UI's snake_case keys, each wrapped in an object with
 * a value. The return type leaves out template_options, so a caller that needs the full type has
 * to add them.
 */
export const stage1Recommendation = (
  { language, canvasFormat }: ProjectSnapshot,
  strategy: PresentationStrategy,
): Omit<Stage1Recommendations, "template_options"> => ({
  stage: "stage1",
  lang: displayLanguage(language),
  primary_language: language,
  recommend: { canvas: canvasFormat },
  audience: { value: strategy.audience },
  communication_intent: { value: strategy.communicationIntent },
  audience_outcome: { value: strategy.audienceOutcome },
  core_message: { value: strategy.coreMessage },
  delivery_context: { value: strategy.deliveryContext },
  artifact_afterlife: { value: strategy.artifactAfterlife },
  content_divergence: { value: "" },
})

export interface Stage2Choices {
  readonly pageCount: number
  readonly directions: readonly DesignDirection[]
  /**
   * Undefined when there are no templates to apply, the same shape that templateApplication
   * returns.
   */
  readonly application: { readonly value: string } | undefined
}

/**
 * Parsing makes a document that breaks the contract throw here, before it reaches the UI. The page
 * count is sent as text, so 12 becomes "12". The preselected direction is index 0, which makes the
 * order of directions matter: the first one is what the user sees chosen.
 */
export const stage2Recommendation = (
  result: Stage1Result,
  { pageCount, directions, application }: Stage2Choices,
): Stage2Recommendations =>
  stage2RecommendationsResponseSchema.parse({
    stage: "stage2",
    lang: displayLanguage(result.primary_language),
    primary_language: result.primary_language,
    recommend: {
      delivery_purpose: "balanced",
      mode: "pyramid",
      visual_style: "custom",
      image_usage: ["none"],
      generation_mode: "continuous",
    },
    page_count: { value: String(pageCount) },
    image_notes: { value: "" },
    proactive_speaker_notes: { value: false },
    proactive_custom_animations: { value: false },
    proactive_narration_audio: { value: false },
    refine_spec: { value: false },
    design_spec_depth: { value: "brief" },
    design_directions: { selected: 0, candidates: directions },
    template_application: application,
    audience: { value: result.audience },
    communication_intent: { value: result.communication_intent },
    audience_outcome: { value: result.audience_outcome },
    core_message: { value: result.core_message },
    delivery_context: { value: result.delivery_context },
    artifact_afterlife: { value: result.artifact_afterlife },
    content_divergence: { value: result.content_divergence },
  })
