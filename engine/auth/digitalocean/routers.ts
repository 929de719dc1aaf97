/** DigitalOcean's inference routers: each chooses among models by itself, and is used like one. */
import { Effect, Predicate } from "effect"
import { askProvider, refused, userAgent } from "../../foundation/login/askProvider.ts"
import { defaultPackage } from "../../provider/client/clientPackages.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import type * as ProviderV1 from "../../provider/ProviderV1.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"

export interface Router {
  readonly name: string
  readonly uuid?: string
  readonly description?: string
}

const textIn = (value: unknown) => (typeof value === "string" ? value : undefined)

const routersIn = (list: unknown): ReadonlyArray<Router> =>
  (Array.isArray(list) ? list : []).filter(Predicate.isObject).flatMap((entry) => {
    const { name, uuid, description } = entry as Readonly<Record<string, unknown>>
    if (typeof name !== "string") return []
    const [id, text] = [textIn(uuid), textIn(description)]
    return [{ name, ...(id !== undefined && { uuid: id }), ...(text !== undefined && { description: text }) }]
  })

export const parseRoutersJSON = (text = ""): ReadonlyArray<Router> => {
  try {
    return routersIn(JSON.parse(text))
  } catch {
    return []
  }
}

export const listRouters = Effect.fnUntraced(function* (api: string, token: string) {
  const answer = yield* askProvider(`${api}/v2/gen-ai/models/routers`, {
    headers: { authorization: `Bearer ${token}`, "user-agent": userAgent },
    patience: 10_000,
  })
  if (!answer.ok) return yield* refused("DigitalOcean doesn't list its routers", answer)
  return routersIn(answer.fields["model_routers"])
})

const text = { text: true, audio: false, image: false, video: false, pdf: false }

export const routerModel = ({ name }: Router, url: string): ProviderV1.Model => {
  const id = `router:${name}`
  return {
    id: ModelV2.ID.make(id),
    providerID: ProviderV2.ID.make("digitalocean"),
    name,
    family: "digitalocean-inference-routers",
    api: { id, url, npm: defaultPackage },
    status: "active",
    headers: {},
    options: {},
    variants: {},
    cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
    limit: { context: 128_000, output: 8192 },
    capabilities: {
      temperature: true,
      reasoning: false,
      attachment: false,
      toolcall: true,
      input: text,
      output: text,
      interleaved: false,
    },
    release_date: "",
  }
}
