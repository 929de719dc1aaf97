import { stage2RecommendationsResponseSchema, type Stage2Recommendations } from "@vantelo/contracts/confirmUiDesign"
import type { Stage1Recommendations, TemplateOptions } from "@vantelo/contracts/confirmUiStrategy"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type {
  PresentationStrategy,
  Recommendations,
  Stage1Result,
  Stage2Choices,
} from "../../storage/confirmations/Recommendations.ts"
import { brandedDirections, builtInDirections, templateDirections } from "./designDirections.ts"

/** The documents from which the confirmation UI asks its questions. Their keys are written in this order. */

/** The UI's own texts exist in these two languages, whichever the deck is written in. */
const displayLanguage = (language: string) => (language.toLowerCase().startsWith("zh") ? "zh" : "en")

const templateOptions = ({ language }: ProjectSnapshot, workspaceRoots: readonly string[]) =>
  ({
    schema_version: 1,
    phase: "template",
    lang: displayLanguage(language),
    default_mode: workspaceRoots.length > 0 ? "templates" : "free_design",
    explicit_workspace_roots: workspaceRoots,
  }) satisfies Partial<TemplateOptions> & { explicit_workspace_roots: readonly string[] }

const stage1Recommendation = (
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

const directionsFor = ({ application, hasPages }: Stage2Choices) => {
  if (hasPages) return templateDirections
  return application ? brandedDirections : builtInDirections
}

const stage2Recommendation = (result: Stage1Result, choices: Stage2Choices): Stage2Recommendations =>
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
    page_count: { value: String(choices.pageCount) },
    image_notes: { value: "" },
    proactive_speaker_notes: { value: false },
    proactive_custom_animations: { value: false },
    proactive_narration_audio: { value: false },
    refine_spec: { value: false },
    design_spec_depth: { value: "brief" },
    design_directions: { selected: 0, candidates: directionsFor(choices) },
    template_application: choices.application,
    audience: { value: result.audience },
    communication_intent: { value: result.communication_intent },
    audience_outcome: { value: result.audience_outcome },
    core_message: { value: result.core_message },
    delivery_context: { value: result.delivery_context },
    artifact_afterlife: { value: result.artifact_afterlife },
    content_divergence: { value: result.content_divergence },
  })

export const recommendations: Recommendations = {
  templateOptions,
  stage1: stage1Recommendation,
  stage2: stage2Recommendation,
}
