import { assert, layer } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import type { Client } from "../client/Client.ts"
import * as ModelV2 from "../ModelV2.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import * as AISDK from "./AISDK.ts"

const model = (changes: Partial<ModelV2.Info> = {}): ModelV2.Info => ({
  ...ModelV2.Info.empty(ProviderV2.ID.make("acme"), ModelV2.ID.make("m")),
  api: { id: ModelV2.ID.make("real"), type: "aisdk", package: "@ai-sdk/openai", url: "https://acme.example" },
  ...changes,
})

/** Registers a client that does nothing but remember its options. */
const record = Effect.gen(function* () {
  const made: Array<Record<string, unknown>> = []
  const languageModel = (id: string) => ({ id }) as unknown as ReturnType<Client["languageModel"]>
  const { dispose } = yield* (yield* AISDK.Service).hook.sdk((call) => {
    made.push(call.options)
    call.sdk = { languageModel }
  })
  return { made, dispose }
})

const echo = Effect.acquireRelease(
  Effect.promise(async () => {
    const server = createServer((request, response) => request.pipe(response))
    await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready))
    return { server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
  }),
  ({ server }) => Effect.sync(() => server.close()),
)

layer(Layer.fresh(AISDK.layer))("a model of the catalogue", (it) => {
  it.effect("has a client for all models with the same settings", () =>
    Effect.gen(function* () {
      const { made, dispose } = yield* record
      const [first, other, third] = [model(), model({ id: ModelV2.ID.make("n") }), model({ id: ModelV2.ID.make("o") })]
      assert.strictEqual(yield* AISDK.use.language(first), yield* AISDK.use.language(first))
      yield* AISDK.use.language(other)
      assert.lengthOf(made, 1)
      assert.deepInclude(made[0], { name: "acme", baseURL: "https://acme.example" })
      yield* AISDK.use.language({ ...third, request: { headers: { "x-api-key": "k" }, body: { chunkTimeout: 5 } } })
      assert.deepInclude(made[1], { headers: { "x-api-key": "k" } })
      assert.notProperty(made[1], "chunkTimeout")
      yield* dispose
      const error = yield* Effect.flip(
        AISDK.use.language(model({ id: ModelV2.ID.make("p"), request: { headers: {}, body: { a: 1 } } })),
      )
      assert.include(String(error.cause), "No AISDK provider plugin returned an SDK")
    }),
  )

  it.effect("refers to nothing that its provider hasn't stored", () =>
    Effect.gen(function* () {
      const { made } = yield* record
      yield* AISDK.use.language(model({ id: ModelV2.ID.make("q"), request: { headers: {}, body: { b: 1 } } }))
      const { url } = yield* echo
      const send = (body: object) =>
        Effect.promise(async () => {
          const fetch = made[0]!["fetch"] as typeof globalThis.fetch
          return (await fetch(url, { method: "POST", body: JSON.stringify(body) })).json()
        })
      const input = [{ id: "i", text: "a" }]
      assert.deepStrictEqual(yield* send({ store: false, input }), { store: false, input: [{ text: "a" }] })
      assert.deepStrictEqual(yield* send({ store: true, input }), { store: true, input })
    }),
  )
})
