import type { ConfirmationRecord } from "@vantelo/contracts/confirmation"
import {
  type FinalConfirmPayload,
  finalConfirmPayloadSchema,
  type Stage2Recommendations,
} from "@vantelo/contracts/confirmUiDesign"
import type {
  ExplicitCandidate,
  LibraryCandidate,
  Stage1ConfirmPayload,
  Stage1Recommendations,
} from "@vantelo/contracts/confirmUiStrategy"
import { designChoiceOf } from "@vantelo/contracts/designChoice"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { ProjectTemplateBinding } from "@vantelo/contracts/projectTemplate"
import type {
  StandardStage1Recommendation,
  StandardTemplateCandidate,
  StandardWorkflowConfirmation,
} from "@vantelo/contracts/standardWorkflow"
import { boundTemplateSelectionKeys } from "./confirmationStages.ts"
import type { UserTemplateCandidate } from "./StandardUserTemplateCandidateCatalog.ts"

/** A question as the page shows it: what is recommended, and an answer that only has to be confirmed. */

const titleSizes = { title: 42, subtitle: 32, annotation: 18 }

export const confirmationView = (
  project: ProjectSnapshot,
  record: ConfirmationRecord,
  challenge: string,
  templates: readonly UserTemplateCandidate[],
): StandardWorkflowConfirmation => {
  if (record.status !== "PENDING") throw new Error("Only pending Confirmation records can be opened")
  const opened = { confirmationId: record.id, projectRevision: record.projectRevision, challenge }
  if (record.stage === "final") {
    const { recommendation } = record
    return { stage: "final", ...opened, recommendation, draft: finalDraft(project, recommendation) }
  }
  const offered = withoutDeleted(record.recommendation, project, templates)
  return {
    stage: "stage1",
    ...opened,
    recommendation: sanitizedStage1Recommendation(offered, project, templates),
    draft: stage1Draft(offered, project.template),
  }
}

/** The question stays as it was asked. A template that its user has deleted since is no choice any more. */
const withoutDeleted = (
  recommendation: Stage1Recommendations,
  { template }: ProjectSnapshot,
  templates: readonly UserTemplateCandidate[],
): Stage1Recommendations => {
  // That of a bound project lies in its own folder.
  if (template) return recommendation
  const { explicit, preselected_keys, ...options } = recommendation.template_options
  const isThere = ({ workspace_root }: ExplicitCandidate) =>
    templates.some(({ workspaceRoot }) => workspaceRoot === workspace_root)
  const deleted = explicit.filter((candidate) => !isThere(candidate)).map(({ key }) => key)
  return {
    ...recommendation,
    template_options: {
      ...options,
      explicit: explicit.filter(isThere),
      preselected_keys: preselected_keys.filter((key) => !deleted.includes(key)),
    },
  }
}

/** Without what only this computer's folders tell. */
export const sanitizedStage1Recommendation = (
  recommendation: Stage1Recommendations,
  { template }: Pick<ProjectSnapshot, "template">,
  templates: readonly UserTemplateCandidate[],
): StandardStage1Recommendation => {
  const { default_mode, library, explicit, preselected_keys } = recommendation.template_options
  const ofLibrary = ({ key, source, kind, label }: LibraryCandidate): StandardTemplateCandidate => ({
    ...{ key, label, source, kind, bundle: key },
  })
  const ofUser = (candidate: ExplicitCandidate): StandardTemplateCandidate => {
    const { key, source, kind, workspace_root } = candidate
    const own = templates.find((each) => each.kind === kind && each.workspaceRoot === workspace_root)
    const label = template?.source === "user" ? template.name : (own?.label ?? candidate.label)
    return { key, label, source, kind, bundle: key.slice(0, key.lastIndexOf(":")) }
  }
  return {
    ...recommendation,
    template_options: {
      default_mode,
      library: {
        brand: library.brand.map(ofLibrary),
        style: library.style.map(ofLibrary),
        layout: library.layout.map(ofLibrary),
        deck: library.deck.map(ofLibrary),
      },
      explicit: explicit.map(ofUser),
      preselected_keys,
    },
  }
}

export const stage1Draft = (
  recommendation: Stage1Recommendations,
  binding: ProjectTemplateBinding | undefined,
): Stage1ConfirmPayload => {
  const { recommend, primary_language, template_options } = recommendation
  const keys = binding
    ? boundTemplateSelectionKeys(recommendation, binding)
    : unboundDefaultTemplateKeys(recommendation)
  const followsTemplates = (binding || template_options.default_mode === "templates") && keys.length > 0
  return {
    stage: "stage1",
    canvas: recommend.canvas,
    primary_language,
    ...communicationOf(recommendation),
    template_selection: followsTemplates
      ? { mode: "templates", selection_keys: [...keys] }
      : { mode: "free_design", selection_keys: [] },
  }
}

/** A whole deck settles everything, so nobody gets one without having chosen it. */
export const unboundDefaultTemplateKeys = ({
  template_options: { library, explicit, preselected_keys },
}: Pick<Stage1Recommendations, "template_options">): readonly string[] => {
  const roots = new Set(explicit.filter(({ kind }) => kind === "deck").map(({ workspace_root }) => workspace_root))
  const decks = [...library.deck, ...explicit.filter(({ workspace_root }) => roots.has(workspace_root))]
  return preselected_keys.filter((key) => !decks.some((deck) => deck.key === key))
}

export const finalDraft = (
  { canvasFormat }: Pick<ProjectSnapshot, "canvasFormat">,
  recommendation: Stage2Recommendations,
): FinalConfirmPayload => {
  const { design_directions, recommend, primary_language } = recommendation
  const direction = design_directions.candidates[design_directions.selected]
  if (!direction) throw new Error("Selected design direction is unavailable")
  const template_application = recommendation.template_application?.value
  const image_usage = recommend.image_usage ? [recommend.image_usage].flat() : (["none"] as const)
  const conditions = { primary_language, template_application, image_usage: [...image_usage], sizes: titleSizes }
  return finalConfirmPayloadSchema.parse({
    stage: "final",
    canvas: canvasFormat,
    primary_language,
    ...communicationOf(recommendation),
    page_count: recommendation.page_count.value,
    ...designChoiceOf(direction, conditions),
    delivery_purpose: recommend.delivery_purpose,
    image_usage,
    image_notes: recommendation.image_notes?.value,
    image_ai_path: recommend.image_ai_path,
    proactive_speaker_notes: recommendation.proactive_speaker_notes?.value ?? false,
    proactive_custom_animations: recommendation.proactive_custom_animations?.value ?? false,
    proactive_narration_audio: recommendation.proactive_narration_audio?.value ?? false,
    generation_mode: recommend.generation_mode,
    refine_spec: recommendation.refine_spec.value,
    design_spec_depth: recommendation.design_spec_depth?.value ?? "complete",
    template_application,
  })
}

const communicationOf = (recommendation: Stage1Recommendations | Stage2Recommendations) => ({
  audience: recommendation.audience.value,
  communication_intent: recommendation.communication_intent.value,
  audience_outcome: recommendation.audience_outcome.value,
  core_message: recommendation.core_message.value,
  delivery_context: recommendation.delivery_context.value,
  artifact_afterlife: recommendation.artifact_afterlife.value,
  content_divergence: recommendation.content_divergence.value,
})
