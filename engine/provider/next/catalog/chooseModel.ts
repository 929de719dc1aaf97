/** Which model answers when nobody has named one. */
import type * as ModelV2 from "../../ModelV2.ts"
import type * as ProviderV2 from "../../ProviderV2.ts"
import { sort } from "../../registry/modelOrder.ts"
import { chooseSmallModel as chooseByFamily } from "../../registry/smallModel.ts"

/**
 * The newest one. Catalogues often don't tell when a model came out; then the order decides in which providers offer their
 * models everywhere else. `available` is sorted by age.
 */
export const chooseDefaultModel = (available: ReadonlyArray<ModelV2.Info>): ModelV2.Info | undefined => {
  const [newest] = available
  const siblings = available.filter(({ providerID }) => providerID === newest?.providerID)
  return siblings.every(({ time }) => time.released > 0) ? newest : sort(siblings)[0]
}

const smallName = /\b(?:nano|flash|lite|mini|haiku|small|fast)\b/

/** 30 days. */
const month = 2_592_000_000

/** In months. Older models are seldom the cheapest. */
const mostAge = 18

interface Known {
  readonly cost: number
  readonly age: number
}

/** Nothing where the catalogue doesn't tell both. */
const knownOf = ({ time, cost: [price] }: ModelV2.Info, now: number): Known | undefined => {
  const cost = price ? price.input + price.output : 0
  return cost > 0 && time.released > 0 ? { cost, age: (now - time.released) / month } : undefined
}

const isSmall = ({ id, family, name }: ModelV2.Info) => smallName.test(`${id} ${family ?? ""} ${name}`.toLowerCase())

/** Media are unknown where none are named. Every model knows texts. */
const knowsText = (media: ReadonlyArray<string>) => media.length === 0 || media.some((kind) => kind.startsWith("text"))

const isOfUse = ({ enabled, status, capabilities }: ModelV2.Info) =>
  enabled && status === "active" && knowsText(capabilities.input) && knowsText(capabilities.output)

const preferSmall = (models: ReadonlyArray<ModelV2.Info>) => {
  const small = models.filter(isSmall)
  return small.length > 0 ? small : models
}

/** The price counts for most of it. */
const cheapest = (models: ReadonlyArray<ModelV2.Info>, now: number): ModelV2.Info | undefined => {
  const known = models.flatMap((model) => {
    const facts = knownOf(model, now)
    return facts ? [{ model, ...facts }] : []
  })
  const maxCost = Math.max(0.01, ...known.map(({ cost }) => cost))
  const maxAge = Math.max(0.01, ...known.map(({ age }) => age))
  const score = ({ cost, age }: Known) => (cost / maxCost) * 0.8 + (age / maxAge) * 0.2
  return known.toSorted((one, other) => score(one) - score(other))[0]?.model
}

/** As today's engine does it, and then by what the names say. */
const byName = (provider: ProviderV2.Info, models: ReadonlyArray<ModelV2.Info>): ModelV2.Info | undefined => {
  const relatives = models.map(({ id, family, time }) => ({
    id,
    ...(family !== undefined && { family }),
    release_date: time.released > 0 ? new Date(time.released).toISOString() : "",
  }))
  const options = { ...provider.api.settings, ...provider.request.body }
  const chosen = chooseByFamily({ id: provider.id, models: Object.fromEntries(relatives.entries()), options })
  return models.find(({ id }) => id === chosen?.id) ?? sort(models.filter(isSmall))[0]
}

/** A cheap model of a provider, for titles and the like. Nothing means that the session's own model does that too. */
export const chooseSmallModel = (
  provider: ProviderV2.Info,
  models: ReadonlyArray<ModelV2.Info>,
  now: number,
): ModelV2.Info | undefined => {
  const isRecent = ({ time }: ModelV2.Info) => time.released === 0 || now - time.released <= mostAge * month
  const recent = models.filter(isOfUse).filter(isRecent)
  const known = recent.filter((model) => knownOf(model, now))
  return cheapest(preferSmall(known), now) ?? byName(provider, recent)
}
