/** What a ChatGPT subscription offers. Its use costs nothing more, and its contexts are shorter than those of a key. */
import type * as ProviderV1 from "../../provider/ProviderV1.ts"

type Model = ProviderV1.Model

const offered = new Set(["gpt-5.5", "gpt-5.3-codex-spark", "gpt-5.4", "gpt-5.4-mini"])
const refused = new Set(["gpt-5.5-pro", "gpt-5.6"])

/**
 * The first name that occurs in the model's key wins, so a longer name would have to stand before
 * a shorter one that it contains. In both entries input and output add up to the context: 272,000
 * + 128,000 = 400,000.
 */
const limits: ReadonlyArray<readonly [name: string, limit: Model["limit"]]> = [
  ["gpt-5.5", { context: 400_000, input: 272_000, output: 128_000 }],
  ["gpt-5.6", { context: 500_000, input: 372_000, output: 128_000 }],
]

/** A version isn't a decimal number: 5.10 follows 5.9. */
const isNewerThan54 = (id: string): boolean => {
  // "gpt-5.10-mini" gives 5 and 10 and counts as newer; "gpt-5" has no minor version, doesn't
  // match, and counts as older.
  const [, major, minor] = /^gpt-(\d+)\.(\d+)/.exec(id)?.map(Number) ?? []
  return major !== undefined && minor !== undefined && (major > 5 || (major === 5 && minor > 4))
}

const isOffered = ({ api: { id }, options }: Model): boolean => {
  if (options["reasoningMode"] === "pro") return false
  // Both sets compare whole ids: "gpt-5.6" is refused, while a longer id that starts with it
  // passes by its version.
  return offered.has(id) || (!refused.has(id) && isNewerThan54(id))
}

const forAccount = (key: string, model: Model): Model => ({
  ...model,
  cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
  limit: limits.find(([name]) => key.includes(name))?.[1] ?? model.limit,
})

export const accountModels = ({ models }: ProviderV1.Info, auth: { readonly type: string } | undefined) => {
  if (auth?.type !== "oauth") return models
  const kept = Object.entries(models).filter(([, model]) => isOffered(model))
  return Object.fromEntries(kept.map(([key, model]) => [key, forAccount(key, model)]))
}
