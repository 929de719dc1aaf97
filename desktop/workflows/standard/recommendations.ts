import { stage2RecommendationsResponseSchema, type Stage2Recommendations } from "@vantelo/contracts/confirmUiDesign"
import type { StrategistResult } from "@vantelo/contracts/confirmUi"
import type {
  Stage1Recommendations,
  TemplateOptions,
  TemplateSelectionReceipt,
} from "@vantelo/contracts/confirmUiStrategy"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { hasPages } from "../../templates/pages/hasPages.ts"
import { brandedDirections, builtInDirections, templateDirections } from "./designDirections.ts"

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

export type ChosenTemplates = TemplateSelectionReceipt["selections"]

/** The UI's own texts exist in these two languages, whichever the deck is written in. */
const displayLanguage = (language: string) => (language.toLowerCase().startsWith("zh") ? "zh" : "en")

export const templateOptions = ({ language }: ProjectSnapshot, workspaceRoots: readonly string[]) =>
  ({
    schema_version: 1,
    phase: "template",
    lang: displayLanguage(language),
    default_mode: workspaceRoots.length > 0 ? "templates" : "free_design",
    explicit_workspace_roots: workspaceRoots,
  }) satisfies Partial<TemplateOptions> & { explicit_workspace_roots: readonly string[] }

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

/** Tells the user how the confirmed templates will be applied. Without templates there is nothing to tell. */
export const templateApplication = (
  templates: ChosenTemplates,
  language: string,
): Stage2Recommendations["template_application"] => {
  if (templates.length === 0) return undefined
  const names = templates.map((template) => (template.source === "library" ? template.id : template.kind))
  const specs = templates.map(({ kind }) => `design_spec.${kind}.<id>.md`)
  const sentence = displayLanguage(language) === "zh" ? inChinese : inEnglish
  return { value: sentence(names.join("、"), specs.join("、")) }
}

const inChinese = (names: string, specs: string) =>
  `全部页面将按已确认的模板组合「${names}」生成：按种类读取项目内已安装的模板规范（templates/${specs}），内容按大纲逐页填充。`

const inEnglish = (names: string) =>
  `All pages will follow the confirmed template set "${names}", using the installed kind-qualified specs under templates/ and filling content page by page from the outline.`

/** A brand or a style brings colours and fonts, and no pages that could be followed more or less closely. */
const directionsFor = (templates: ChosenTemplates) => {
  if (templates.some(({ kind }) => hasPages(kind))) return templateDirections
  return templates.length > 0 ? brandedDirections : builtInDirections
}

export const stage2Recommendation = (
  result: Extract<StrategistResult, { stage: "stage1" }>,
  pageCount: number,
  templates: ChosenTemplates,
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
    design_directions: { selected: 0, candidates: directionsFor(templates) },
    template_application: templateApplication(templates, result.primary_language),
    audience: { value: result.audience },
    communication_intent: { value: result.communication_intent },
    audience_outcome: { value: result.audience_outcome },
    core_message: { value: result.core_message },
    delivery_context: { value: result.delivery_context },
    artifact_afterlife: { value: result.artifact_afterlife },
    content_divergence: { value: result.content_divergence },
  })
