/** Which levels of reasoning models have, in ascending order. Ids are those that the provider's API knows. */

export type Efforts = ReadonlyArray<string>

export const WIDELY_SUPPORTED_EFFORTS: Efforts = ["low", "medium", "high"]
export const OPENAI_EFFORTS: Efforts = ["none", "minimal", "low", "medium", "high", "xhigh"]
const OPENAI_GPT5_1_EFFORTS: Efforts = ["none", "low", "medium", "high"]
const OPENAI_GPT5_2_PLUS_EFFORTS: Efforts = ["none", "low", "medium", "high", "xhigh"]
const OPENAI_GPT5_PRO_EFFORTS: Efforts = ["high"]
const OPENAI_GPT5_PRO_2_PLUS_EFFORTS: Efforts = ["medium", "high", "xhigh"]
const OPENAI_GPT5_CHAT_EFFORTS: Efforts = ["medium"]
const OPENAI_GPT5_CODEX_XHIGH_EFFORTS: Efforts = ["low", "medium", "high", "xhigh"]
const OPENAI_GPT5_CODEX_3_PLUS_EFFORTS: Efforts = ["none", "low", "medium", "high", "xhigh"]

const GPT5_FAMILY_RE = /(?:^|\/)gpt-5(?:[.-]|$)/
const GPT5_VERSION_RE = /(?:^|\/)gpt-5[.-](\d+)(?:[.-]|$)/
const GPT5_PRO_RE = /(?:^|\/)gpt-5[.-]?pro(?:[.-]|$)/
const GPT5_VERSIONED_PRO_RE = /(?:^|\/)gpt-5[.-]\d+[.-]pro(?:[.-]|$)/
const GPT5_CHAT_RE = /(?:^|\/)gpt-5(?:[.-]\d{1,2})?-chat(?:[.-]|$)/

/** From these release dates on, OpenAI's models can go without reasoning, and reason longer. */
const OPENAI_NONE_EFFORT_RELEASE_DATE = "2025-11-13"
const OPENAI_XHIGH_EFFORT_RELEASE_DATE = "2025-12-04"

/** 1 for gpt-5.1. The number in gpt-5-2025-08-07 is a date. */
const gpt5Version = (id: string): number | undefined => {
  const version = Number(GPT5_VERSION_RE.exec(id)?.[1] ?? NaN)
  return version < 100 ? version : undefined
}

const gpt5ChatReasoningEfforts = (id: string) => (GPT5_CHAT_RE.test(id) ? OPENAI_GPT5_CHAT_EFFORTS : undefined)

const gpt5ProReasoningEfforts = (id: string) => (GPT5_PRO_RE.test(id) ? OPENAI_GPT5_PRO_EFFORTS : undefined)

export const gpt5CodexReasoningEfforts = (apiId: string): Efforts | undefined => {
  const id = apiId.toLowerCase()
  if (!GPT5_FAMILY_RE.test(id) || !id.includes("codex")) return undefined
  const version = gpt5Version(id) ?? 0
  if (version >= 3) return OPENAI_GPT5_CODEX_3_PLUS_EFFORTS
  return version >= 2 || id.includes("codex-max") ? OPENAI_GPT5_CODEX_XHIGH_EFFORTS : WIDELY_SUPPORTED_EFFORTS
}

const versionedGpt5ReasoningEfforts = (id: string): Efforts | undefined => {
  const version = gpt5Version(id)
  if (!version) return undefined
  if (GPT5_VERSIONED_PRO_RE.test(id)) return OPENAI_GPT5_PRO_2_PLUS_EFFORTS
  return version === 1 ? OPENAI_GPT5_1_EFFORTS : OPENAI_GPT5_2_PLUS_EFFORTS
}

const gpt5ReasoningEfforts = (id: string) =>
  gpt5ChatReasoningEfforts(id) ??
  gpt5ProReasoningEfforts(id) ??
  gpt5CodexReasoningEfforts(id) ??
  versionedGpt5ReasoningEfforts(id)

const effortsByDate = (id: string, releaseDate: string): Efforts => [
  ...(releaseDate >= OPENAI_NONE_EFFORT_RELEASE_DATE ? ["none"] : []),
  ...(GPT5_FAMILY_RE.test(id) ? ["minimal"] : []),
  ...WIDELY_SUPPORTED_EFFORTS,
  ...(releaseDate >= OPENAI_XHIGH_EFFORT_RELEASE_DATE ? ["xhigh"] : []),
]

export const openaiReasoningEfforts = (apiId: string, releaseDate: string): Efforts => {
  const id = apiId.toLowerCase()
  if (id.includes("deep-research")) return ["medium"]
  return gpt5ReasoningEfforts(id) ?? effortsByDate(id, releaseDate)
}

/** Behind a gateway, where release dates tell nothing. */
export const openaiCompatibleReasoningEfforts = (apiId: string): Efforts =>
  gpt5ReasoningEfforts(apiId.toLowerCase()) ?? OPENAI_EFFORTS

const CLAUDE_VERSION_RE = /claude-(?:[a-z]+-)?(\d+)(?:[.-](\d{1,2}))?(?:[.@-]|$)/i

/** Claude 4.7 and newer. A name without a version belongs to one that came later. */
export const anthropicUsesModernAdaptiveThinking = (apiId: string): boolean => {
  const id = apiId.toLowerCase()
  if (!id.includes("claude-")) return false
  const [match, major, minor = "0"] = CLAUDE_VERSION_RE.exec(id) ?? []
  return !match || Number(major) > 4 || (Number(major) === 4 && Number(minor) >= 7)
}

/** The modern ones keep their thoughts to themselves unless they are asked for a summary. */
export const anthropicOmitsThinking = anthropicUsesModernAdaptiveThinking

/** The levels of a Claude model that decides by itself how long to think. */
export const anthropicAdaptiveEfforts = (apiId: string): Efforts | undefined => {
  if (anthropicUsesModernAdaptiveThinking(apiId)) return ["low", "medium", "high", "xhigh", "max"]
  return /(?:opus|sonnet)-4[-.]6|4[-.]6-(?:opus|sonnet)/.test(apiId) ? ["low", "medium", "high", "max"] : undefined
}

/** Claude Opus 4.5 has levels, but thinks within a budget. */
export const anthropicOpus45 = (apiId: string): boolean => /(?:opus-4[-.]5|4[-.]5-opus)(?!\d)/.test(apiId.toLowerCase())

export const googleThinkingLevelEfforts = (apiId: string): Efforts => {
  const id = apiId.toLowerCase()
  if (!id.includes("gemini-3")) return ["low", "high"]
  if (id.includes("flash-image")) return ["minimal", "high"]
  if (id.includes("pro-image")) return ["high"]
  return id.includes("flash") ? ["minimal", "low", "medium", "high"] : WIDELY_SUPPORTED_EFFORTS
}

/** For Gemini 2.5, in tokens. */
export const googleThinkingBudgetMax = (id: string): number => (id.includes("pro") ? 32_768 : 24_576)
