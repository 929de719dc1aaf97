import type { FinalConfirmPayload, Stage2Recommendations } from "../confirmUiDesign.ts"
import type { Stage1ConfirmPayload, Stage1Recommendations } from "../confirmUiStrategy.ts"
import { someDigest } from "./samples.ts"

/** Documents that the confirmation UI and the product exchange, small but complete. */

const communication = {
  audience: "The board",
  communication_intent: "Decide on the budget",
  audience_outcome: "",
  core_message: "",
  delivery_context: "",
  artifact_afterlife: "",
  content_divergence: "",
}

const recommendedCommunication = {
  audience: { value: "The board", locked: true },
  communication_intent: { value: "Decide on the budget" },
  audience_outcome: { value: "" },
  core_message: { value: "" },
  delivery_context: { value: "" },
  artifact_afterlife: { value: "" },
  content_divergence: { value: "" },
}

export const stage1Recommendations: Stage1Recommendations = {
  stage: "stage1",
  primary_language: "en",
  recommend: { canvas: "ppt169" },
  ...recommendedCommunication,
  template_options: {
    schema_version: 1,
    phase: "template",
    default_mode: "templates",
    library: { brand: [], style: [], layout: [], deck: [] },
    explicit: [{ key: "user:1:deck", source: "explicit", kind: "deck", label: "Ours", workspace_root: "/templates/1" }],
    preselected_keys: ["user:1:deck"],
    options_sha256: someDigest,
  },
}

export const stage1Payload: Stage1ConfirmPayload = {
  stage: "stage1",
  canvas: "ppt169",
  ...communication,
  template_selection: { mode: "templates", selection_keys: ["user:1:deck"] },
}

const palette = {
  background: "#FFFFFF",
  secondary_bg: "#F4F4F4",
  primary: "#0a3d62",
  accent: "#e58e26",
  secondary_accent: "#079992",
  body_text: "#222222",
}
const font = { primary: "Inter", css: "Inter, sans-serif" }
const typography = { heading: font, body: font, body_size: 18 }

const direction = (id: string): Stage2Recommendations["design_directions"]["candidates"][number] => ({
  id,
  name_en: "Calm",
  mode: "custom",
  mode_behavior: "Few words",
  visual_style: "custom",
  visual_style_behavior_zh: "留白",
  icons: "line",
  color: { palette },
  typography,
  image_strategy: { name: "Photos", rendering: "custom", visual: "Wide", mood: "Calm", behavior_ja: "静か" },
})

export const stage2Recommendations: Stage2Recommendations = {
  stage: "stage2",
  primary_language: "en",
  recommend: { generation_mode: "continuous" },
  page_count: { value: "12" },
  refine_spec: { value: false },
  design_directions: { selected: 0, candidates: [direction("a"), direction("b"), direction("c")] },
  ...recommendedCommunication,
}

export const finalPayload: FinalConfirmPayload = {
  stage: "final",
  canvas: "ppt169",
  primary_language: "en",
  ...communication,
  page_count: "12",
  mode: "pyramid",
  visual_style: "calm",
  color: { palette },
  icons: "line",
  typography: { ...typography, sizes: { title: 42, subtitle: 32, annotation: 18 } },
  image_usage: ["none"],
  proactive_speaker_notes: false,
  proactive_custom_animations: false,
  proactive_narration_audio: false,
  generation_mode: "continuous",
  refine_spec: false,
  design_spec_depth: "complete",
}
