/** The model for small tasks, such as titles. */
import type * as ProviderV1 from "../ProviderV1.ts"
import { compareTexts } from "./modelOrder.ts"

type Model = Pick<ProviderV1.Model, "id" | "family" | "release_date">

interface Offer<M> {
  readonly id: string
  readonly models: Readonly<Record<string, M>>
  readonly options: ProviderV1.Info["options"]
}

const smallModelFamilyPriority = ["gemini-flash", "gpt-nano", "claude-haiku"]

/**
 * Families in the order in which they are tried. The ids are compared by their beginning, so a
 * longer id that starts with "github-copilot" gets the same list, with "gpt-mini" ahead of the
 * shared ones.
 */
const familiesOf = (providerID: string): ReadonlyArray<string> => {
  if (providerID.startsWith("tessaret")) return ["gpt-nano"]
  return providerID.startsWith("github-copilot") ? ["gpt-mini", ...smallModelFamilyPriority] : smallModelFamilyPriority
}

/** Bedrock serves one model under several names, each for a part of the world. */
const inReach = <M extends Model>(models: ReadonlyArray<M>, region: unknown): M | undefined => {
  // "us-east-1" gives "us". A region that isn't a text gives "", which leaves only the "global."
  // names and those without a prefix.
  const [continent = ""] = typeof region === "string" ? region.split("-") : []
  const served = ["global.", ...(continent === "us" || continent === "eu" ? [`${continent}.`] : [])]
  const everywhere = ["global.", "us.", "eu."]
  // A global name wins over one of the continent, and that over one without any prefix. For
  // "us-east-1", "eu.x" and "us.x" give "us.x". For "ap-south-1" the same two give nothing, and
  // the caller goes on to the next family.
  return (
    served.map((prefix) => models.find(({ id }) => id.startsWith(prefix))).find(Boolean) ??
    models.find(({ id }) => !everywhere.some((prefix) => id.startsWith(prefix)))
  )
}

export const chooseSmallModel = <M extends Model>({ id, models, options }: Offer<M>): M | undefined => {
  // Newest first, by comparing the dates as texts, so a model with an empty date comes last. Equal
  // dates are settled by the id in descending order, which keeps the choice independent of the
  // record's order.
  const newest = Object.values(models).toSorted(
    (one, other) => compareTexts(other.release_date, one.release_date) || compareTexts(other.id, one.id),
  )
  // The order of families outweighs age: an older model of an earlier family is chosen before a
  // newer one of a later family.
  for (const family of familiesOf(id)) {
    const relatives = newest.filter((model) => model.family === family)
    const chosen = id === "amazon-bedrock" ? inReach(relatives, options["region"]) : relatives[0]
    if (chosen) return chosen
  }
  // No model of a wanted family is there. The caller gets nothing rather than some bigger model.
  return undefined
}
