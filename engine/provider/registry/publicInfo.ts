/** What leaves the registry: copies that nobody can use to change it. */
import { Schema } from "effect"
import { isSecretName } from "../../foundation/log/secrets.ts"
import * as ProviderV1 from "../ProviderV1.ts"

const isModel = Schema.is(ProviderV1.Model)

const copy = <A>(value: A, keep: (name: string) => boolean = () => true): A =>
  JSON.parse(
    JSON.stringify(value, (name, member: unknown) => {
      if (!keep(name)) return undefined
      return typeof member === "bigint" ? String(member) : member
    }),
  )

/** Only complete models stay. */
export const withCompleteModels = (provider: ProviderV1.Info): ProviderV1.Info => ({
  ...provider,
  models: Object.fromEntries(Object.entries(provider.models).filter(([, model]) => isModel(model))),
})

export const toPublicInfo = (provider: ProviderV1.Info): ProviderV1.Info => copy(withCompleteModels(provider))

const isOpen = (name: string) => !isSecretName(name) && !/secret|access[-_]?key/i.test(name)

/** For clients: neither the key nor anything in the options that opens a door. They see in `source` where a key is from. */
export const toClientInfo = (provider: ProviderV1.Info): ProviderV1.Info => {
  const { key: _, options, ...rest } = withCompleteModels(provider)
  return {
    ...copy(rest),
    options: copy(options, isOpen),
    models: Object.fromEntries(
      Object.entries(rest.models).map(([id, model]) => [
        id,
        { ...copy(model), options: copy(model.options, isOpen), headers: copy(model.headers, isOpen) },
      ]),
    ),
  }
}
