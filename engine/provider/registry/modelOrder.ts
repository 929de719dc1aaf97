/** Which model a provider offers first. */
import type * as ModelV2 from "../ModelV2.ts"
import type * as ProviderV1 from "../ProviderV1.ts"

/** The later, the better. */
const priority = ["gpt-5", "claude-sonnet-4", "big-pickle", "gemini-3-pro"]

/**
 * The index of the first text that the id contains, or -1 for none, so unlisted models come after
 * all listed ones. "gpt-5-mini" contains "gpt-5" and gets 0, "gemini-3-pro-preview" gets 3.
 */
const rank = ({ id }: Pick<ProviderV1.Model, "id">) => priority.findIndex((text) => id.includes(text))
const isLatest = ({ id }: Pick<ProviderV1.Model, "id">) => Number(id.includes("latest"))

/** By UTF-16 code units. */
export const compareTexts = (one: string, other: string) => Number(one > other) - Number(one < other)

/**
 * Gives a new array. Rank decides first, then "latest" in the id, then the id in descending order:
 * of "gpt-5" and "gpt-5-mini", both of rank 0, the longer one comes first.
 */
export const sort = <M extends Pick<ProviderV1.Model, "id">>(models: ReadonlyArray<M>): ReadonlyArray<M> =>
  models.toSorted(
    (one, other) => rank(other) - rank(one) || isLatest(other) - isLatest(one) || compareTexts(other.id, one.id),
  )

/** Providers without models are left out. */
export const defaultModelIDs = (
  providers: Readonly<Record<string, ProviderV1.Info>>,
): Readonly<Record<string, ModelV2.ID>> =>
  Object.fromEntries(
    Object.entries(providers).flatMap(([id, { models }]) => {
      // Undefined for a provider without models, which the next line turns into no entry at all.
      const [first] = sort(Object.values(models))
      return first ? [[id, first.id]] : []
    }),
  )
