import { Effect, Option } from "effect"
import type * as Provider from "../provider/Provider.ts"
import type { Message } from "../session/record/Message.ts"
import type { ShareItem } from "./ShareItem.ts"

/** Everybody with the link can read this: how the user's own requests are made stays out. */
const publicOf = ({ variants, ...model }: Provider.Model): Provider.Model => ({
  ...model,
  options: {},
  headers: {},
  ...(variants && { variants: Object.fromEntries(Object.keys(variants).map((name) => [name, {}])) }),
})

/** The models that the user chose for these messages, as far as they are still offered. */
export const sharedModels = Effect.fnUntraced(function* (
  { getModel }: Pick<Provider.Interface, "getModel">,
  messages: ReadonlyArray<Message>,
) {
  const chosen = messages.flatMap((message) => (message.role === "user" ? [message.model] : []))
  const found = yield* Effect.forEach(
    new Map(chosen.map((model) => [`${model.providerID}/${model.modelID}`, model])).values(),
    ({ providerID, modelID }) => Effect.option(getModel(providerID, modelID)),
    { concurrency: 8 },
  )
  return { type: "model", data: found.flatMap(Option.toArray).map(publicOf) } satisfies ShareItem
})
