/** Copilot tells by itself which models an account may use. */
import { Effect, Option, Schema } from "effect"
import { askProvider } from "../../foundation/login/askProvider.ts"
import { LoginError } from "../../foundation/login/LoginError.ts"
import type * as ProviderV1 from "../../provider/ProviderV1.ts"
import { build, RemoteModel, usable } from "./remoteModel.ts"

export type Models = ProviderV1.Info["models"]

export interface Listed {
  readonly models: Models
  /** The models that people choose from, by their names at Copilot. The others are for the engine's own tasks. */
  readonly pickerEnabled: ReadonlySet<string>
}

const decode = Schema.decodeUnknownOption(RemoteModel)

/** `existing` are the catalogue's. Those that Copilot doesn't list are left out. */
const mergeInto = (existing: Models, listed: ReadonlyMap<string, RemoteModel>, url: string): Models => {
  const known = Object.entries(existing).flatMap(([key, model]) => {
    const remote = listed.get(model.api.id)
    return remote ? [[key, build(key, remote, url, model)] as const] : []
  })
  const models = new Map(known)
  for (const [id, remote] of listed) if (!models.has(id)) models.set(id, build(id, remote, url))
  return Object.fromEntries(models)
}

export const get = Effect.fnUntraced(function* (
  url: string,
  headers: Readonly<Record<string, string>>,
  existing: Models,
): Effect.fn.Return<Listed, LoginError> {
  const { ok, status, fields } = yield* askProvider(`${url}/models`, { headers, patience: 5000 })
  const { data } = fields
  if (!ok || !Array.isArray(data)) return yield* new LoginError({ message: `Failed to fetch models: ${status}` })
  const items = data.flatMap((item) => Option.toArray(decode(item))).filter(usable)
  const listed = new Map(items.map((item) => [item.id, item]))
  const offered = items.filter(({ model_picker_enabled }) => model_picker_enabled)
  return { models: mergeInto(existing, listed, url), pickerEnabled: new Set(offered.map(({ id }) => id)) }
})
