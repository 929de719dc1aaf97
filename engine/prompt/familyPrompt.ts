/** The system prompts of agents that have none of their own: each family of models answers best to its own tone. */
import { text } from "./text.ts"

export const meta_default = text("families/meta")
export const beast_default = text("families/beast")
export const codex_default = text("families/codex")
export const gpt_default = text("families/gpt")
export const gemini_default = text("families/gemini")
export const anthropic_default = text("families/anthropic")
export const trinity_default = text("families/trinity")
export const kimi_default = text("families/kimi")
export const default_default = text("families/default")

/** The first that fits the provider's name for the model. */
const families: ReadonlyArray<readonly [RegExp, string]> = [
  [/muse-spark/, meta_default],
  [/gpt-4|o1|o3/, beast_default],
  [/gpt.*codex|codex.*gpt/, codex_default],
  [/gpt/, gpt_default],
  [/gemini-/, gemini_default],
  [/claude/, anthropic_default],
  [/trinity/i, trinity_default],
  [/kimi/i, kimi_default],
]

export const provider = ({ api: { id } }: { readonly api: { readonly id: string } }): ReadonlyArray<string> => [
  families.find(([name]) => name.test(id))?.[1] ?? default_default,
]
