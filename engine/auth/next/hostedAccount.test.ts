import { assert, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { vi } from "vitest"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import type { CataluxDocument } from "../../provider/catalog/CataluxDocument.ts"
import { CataluxPlugin } from "../../provider/next/plugins/CataluxPlugin.ts"
import { nextMachine } from "../../provider/next/testing/nextMachine.ts"
import { hostedAccount } from "./hostedAccount.ts"

const price = { input: 1, output: 2 }

const catalogue: CataluxDocument = {
  tessaret: {
    id: "tessaret",
    name: "Tessaret",
    npm: "@ai-sdk/openai-compatible",
    env: ["TESSARET_API_KEY"],
    models: { free: { id: "free", name: "Free" }, paid: { id: "paid", name: "Paid", cost: price } },
  },
}

/** A hosted service that says this of an organisation. */
const openService = (answer: (key: string | undefined) => object | Promise<object>) =>
  Effect.map(
    Effect.acquireRelease(
      Effect.promise(async () => {
        const server = createServer(async ({ headers }, response) => {
          response.end(JSON.stringify(await answer(headers.authorization?.replace("Bearer ", ""))))
        }).listen(0, "127.0.0.1")
        await vi.waitFor(() => assert.isTrue(server.listening))
        return server
      }),
      (server) => Effect.sync(() => server.close()),
    ),
    (server) => `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
  )

const machineWith = Effect.fnUntraced(function* (server: string, key?: string) {
  const credentials = key === undefined ? {} : { tessaret: { type: "api", key } as const }
  const machine = yield* nextMachine({ catalogue: () => catalogue, credentials })
  yield* machine.add(CataluxPlugin, { id: "tessaret", effect: hostedAccount({ server, models: "" }) })
  const models = Effect.map(machine.catalog.model.available(), (found) => found.map(({ id }) => id as string))
  return { ...machine, models }
})

it.live("who has no key uses what costs nothing, and everything once there is one", () =>
  Effect.gen(function* () {
    const { models, integration, catalog } = yield* machineWith("")
    assert.deepStrictEqual(yield* models, ["free"])
    const id = (yield* integration.list())[0]!.id
    yield* integration.connection.key({ integrationID: id, key: "key" })
    while ((yield* models).length < 2) yield* Effect.sleep(10)
    assert.sameMembers([...(yield* models)], ["free", "paid"])
    assert.notProperty((yield* catalog.provider.all())[0]!.request.body, "apiKey")
  }).pipe(Effect.provide(LayerNode.compile(FSUtil.node))),
)

it.live("an organisation's models are as its server describes them, and a broken description costs no others", () =>
  Effect.gen(function* () {
    const options = { apiKey: "theirs", headers: { "x-team": "a" }, region: "eu" }
    const cost = { ...price, context_over_200k: { input: 3, output: 4, cache_read: 5 } }
    const big = { id: "big-1", cost, tool_call: true, options: { reasoningEffort: "high", apiKey: "theirs" } }
    const ours = { name: "Ours", npm: "@ai-sdk/openai", options, models: { big, old: { status: "deprecated" } } }
    const service = yield* openService(() => ({ config: { provider: { ours } } }))
    const { catalog, models } = yield* machineWith(service, "key")
    assert.sameMembers([...(yield* models)], ["free", "paid", "big"])
    const found = (yield* catalog.model.available()).find(({ id }) => id === "big")
    assert.deepNestedInclude(found, {
      "api.id": "big-1",
      "capabilities.tools": true,
      "request.headers": { "x-team": "a" },
      "request.body": { region: "eu", reasoning: { effort: "high" } },
      cost: [
        { ...price, cache: { read: 0, write: 0 } },
        { tier: { type: "context", size: 200_000 }, input: 3, output: 4, cache: { read: 5, write: 0 } },
      ],
    })
    const broken = yield* openService(() => ({ config: { provider: { ours: { models: 1 } } } }))
    assert.sameMembers([...(yield* (yield* machineWith(broken, "key")).models)], ["free", "paid"])
  }).pipe(Effect.provide(LayerNode.compile(FSUtil.node))),
)

it.live("who connects another account while the models of the last one are fetched gets those of the new one", () =>
  Effect.gen(function* () {
    const [asked, late] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
    const service = yield* openService(async (key = "") => {
      asked.resolve()
      if (key === "old") await late.promise
      return { config: { provider: { ours: { npm: "@ai-sdk/openai", models: { [key]: {} } } } } }
    })
    const { integration, catalog, add } = yield* nextMachine({ credentials: { tessaret: { type: "api", key: "old" } } })
    const begun = yield* Effect.forkChild(
      add({ id: "tessaret", effect: hostedAccount({ server: service, models: "" }) }),
    )
    yield* Effect.promise(() => asked.promise)
    const connecting = integration.connection.key({ integrationID: (yield* integration.list())[0]!.id, key: "new" })
    const connected = yield* Effect.forkChild(connecting)
    yield* Effect.sleep(100)
    late.resolve()
    yield* Fiber.joinAll([begun, connected])
    const models = Effect.map(catalog.model.available(), (found) => found.map(({ id }) => id as string))
    while (!(yield* models).includes("new")) yield* Effect.sleep(10)
    assert.deepStrictEqual(yield* models, ["new"])
  }).pipe(Effect.provide(LayerNode.compile(FSUtil.node))),
)
