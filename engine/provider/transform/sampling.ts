/** How freely a model chooses its words, where its makers recommend something. Nothing leaves it to the provider. */
import type * as ProviderV1 from "../ProviderV1.ts"

type Model = Pick<ProviderV1.Model, "api">

const GEMINI_MODELS_WITH_SAMPLING_DEFAULTS = [
  /gemini-2[.-]5(?:[.-]|$)/,
  /gemini-3-(?:flash|pro)(?:[.-]|$)/,
  /gemini-3[.-]1(?:[.-]|$)/,
  /gemini-3[.-]5-flash(?!-lite)(?:[.-]|$)/,
]

const forGemini = (id: string, value: number) =>
  GEMINI_MODELS_WITH_SAMPLING_DEFAULTS.some((pattern) => pattern.test(id)) ? value : undefined

type Rule = readonly [family: RegExp, value: number | undefined | ((id: string) => number | undefined)]

/** The first rule whose family fits. */
const choose =
  (rules: ReadonlyArray<Rule>) =>
  ({ api }: Model): number | undefined => {
    const id = api.id.toLowerCase()
    const value = rules.find(([family]) => family.test(id))?.[1]
    return typeof value === "function" ? value(id) : value
  }

export const temperature = choose([
  [/north-mini-code/, 1],
  [/qwen/, 0.55],
  [/claude/, undefined],
  [/gemini/, (id) => forGemini(id, 1)],
  [/glm-4\.[67]/, 1],
  [/minimax-m2/, 1],
  [/kimi-k2/, (id) => (/thinking|k2\.|k2p|k2-5/.test(id) ? 1 : 0.6)],
])

export const topP = choose([
  [/qwen/, 1],
  [/gemini/, (id) => forGemini(id, 0.95)],
  [/minimax-m2|kimi-k2(?:\.|p|-)5/, 0.95],
])

export const topK = choose([
  [/minimax-m2/, (id) => (/m2\.|m25|m21/.test(id) ? 40 : 20)],
  [/gemini/, (id) => forGemini(id, 64)],
])
