/** The model for small tasks, such as titles. */
import type * as ProviderV1 from "../ProviderV1.ts"
import { compareTexts } from "./modelOrder.ts"

type Info = ProviderV1.Info
type Model = ProviderV1.Model

const smallModelFamilyPriority = ["gemini-flash", "gpt-nano", "claude-haiku"]

const familiesOf = (providerID: string): ReadonlyArray<string> => {
  if (providerID.startsWith("tessaret")) return ["gpt-nano"]
  return providerID.startsWith("github-copilot") ? ["gpt-mini", ...smallModelFamilyPriority] : smallModelFamilyPriority
}

/** Bedrock serves one model under several names, each for a part of the world. */
const inReach = (models: ReadonlyArray<Model>, region: unknown): Model | undefined => {
  const [continent = ""] = typeof region === "string" ? region.split("-") : []
  const served = ["global.", ...(continent === "us" || continent === "eu" ? [`${continent}.`] : [])]
  const everywhere = ["global.", "us.", "eu."]
  return (
    served.map((prefix) => models.find(({ id }) => id.startsWith(prefix))).find(Boolean) ??
    models.find(({ id }) => !everywhere.some((prefix) => id.startsWith(prefix)))
  )
}

export const chooseSmallModel = ({ id, models, options }: Info): Model | undefined => {
  const newest = Object.values(models).toSorted(
    (one, other) => compareTexts(other.release_date, one.release_date) || compareTexts(other.id, one.id),
  )
  for (const family of familiesOf(id)) {
    const relatives = newest.filter((model) => model.family === family)
    const chosen = id === "amazon-bedrock" ? inReach(relatives, options["region"]) : relatives[0]
    if (chosen) return chosen
  }
  return undefined
}
