import { assert, it } from "@effect/vitest"
import { ConfigProvider, Effect, Layer } from "effect"
import { text } from "node:stream/consumers"
import { afterAll, beforeAll, vi } from "vitest"
import * as PluginInternal from "../../agent/next/PluginInternal.ts"
import { engineServices } from "../../app/testing/engineServices.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as LocationServiceMap from "../../project/LocationServiceMap.ts"
import { openFolder } from "../../project/testing/openFolder.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as Integration from "../../provider/next/Integration.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import * as V2Session from "../../session/next/V2Session.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import { openAuthorizationServer } from "../testing/authorizationServer.ts"
import { openChatGPT } from "../testing/openChatGPT.ts"

/** The authorisation server tells at length that it isn't meant for production. */
beforeAll(() => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue()
})
afterAll(() => vi.restoreAllMocks())

const openModel = Effect.acquireDisposable(Effect.promise(() => ScriptedModel.open([[() => true, "Here I am."]])))

const pause = (milliseconds: number) =>
  Effect.promise(() => new Promise<void>((resolve) => setTimeout(resolve, milliseconds)))

const engineWith = (variables: Readonly<Record<string, string>>) =>
  Layer.provideMerge(
    engineServices([V2Session.node, LocationServiceMap.node]),
    Layer.succeed(ConfigProvider.ConfigProvider, ConfigProvider.fromEnvRecord(variables)),
  )

const registries = LayerNode.group([PluginInternal.node, Integration.node])

/** What a person does with the integrations of a folder. */
const connecting = <A, E, R>(directory: string, work: Effect.Effect<A, E, R>) =>
  Effect.andThen(PluginInternal.use.ready(), work).pipe(
    Effect.provide(LocationServiceMap.get({ directory: AbsolutePath.make(directory) }, registries)),
  )

/** Logs in while the person visits the page, and waits until the connection is stored. */
const login = Effect.fnUntraced(function* (name: string, method: string, visit: (page: string) => Promise<unknown>) {
  const { connection, attempt } = yield* Integration.Service
  const integrationID = Integration.ID.make(name)
  const methodID = Integration.MethodID.make(method)
  const { attemptID, url } = yield* connection.oauth({ integrationID, methodID, inputs: {} })
  yield* Effect.promise(() => visit(url))
  while ((yield* attempt.status(attemptID)).status === "pending") yield* pause(20)
  assert.nestedInclude(yield* attempt.status(attemptID), { status: "complete" })
})

const prompt = Effect.fnUntraced(function* (directory: string, providerID: string, id: string) {
  const { use } = V2Session
  const model = { id: ModelV2.ID.make(id), providerID: ProviderV2.ID.make(providerID) }
  const { id: sessionID } = yield* use.create({ location: { directory: AbsolutePath.make(directory) }, model })
  yield* use.prompt({ sessionID, prompt: { text: "hello" } })
  const { active } = yield* V2Session.Service
  while ((yield* active).size > 0) yield* pause(10)
  return (yield* use.context(sessionID)).at(-1)
})

const answered = { type: "assistant", "content[0].text": "Here I am." }

/** Each request finds tokens that are about to end. */
const lifetime = 200

it.live("a ChatGPT account answers at its own address, and its token goes to nobody else", () =>
  Effect.gen(function* () {
    const [model, elsewhere] = [yield* openModel, yield* openModel]
    const server = yield* Effect.acquireDisposable(Effect.promise(() => openChatGPT({ lifetime })))
    const variables = {
      TESSARET_OPENAI_CLIENT_ID: "tessaret",
      TESSARET_OPENAI_ISSUER: server.origin,
      TESSARET_OPENAI_CODEX_URL: `${model.baseURL}/responses`,
    }
    yield* Effect.gen(function* () {
      const { root } = yield* openFolder({ "a.txt": "" })
      const ways = { "chatgpt-browser": server.visit, "chatgpt-headless": server.enterCode }
      for (const [method, visit] of Object.entries(ways)) {
        yield* connecting(root, login("openai", method, visit))
        assert.nestedInclude(yield* prompt(root, "openai", "gpt-5.5"), answered)
        const { headers, body } = model.requests.at(-1)!
        assert.include(headers, { originator: "tessaret" })
        assert.match((body as { readonly instructions: string }).instructions, /\w/)
        assert.notInclude(JSON.stringify(body), '"role":"system"')
        assert.isTrue(yield* Effect.promise(() => server.knows(headers["authorization"]?.replace("Bearer ", ""))))
      }
      assert.deepStrictEqual(server.renewals, { granted: 2, refused: 0 })

      const provider = { openai: { options: { baseURL: elsewhere.baseURL } } }
      const led = yield* openFolder({ "tessaret.json": JSON.stringify({ provider }) })
      assert.nestedInclude(yield* prompt(led.root, "openai", "gpt-5.5"), answered)
      assert.notProperty(elsewhere.requests.at(-1)!.headers, "authorization")
    }).pipe(Effect.provide(engineWith(variables)))
  }),
)

it.live("an account of the hosted service brings its organisation's models, and its token goes to nobody else", () =>
  Effect.gen(function* () {
    const [model, elsewhere] = [yield* openModel, yield* openModel]
    const asked: Array<unknown> = []
    const models = { small: { name: "Small" }, old: { name: "Old", status: "deprecated" } }
    const offered = (api: string) => ({ npm: "@ai-sdk/openai-compatible", api, options: { apiKey: "theirs" }, models })
    const about: Readonly<Record<string, unknown>> = {
      "/api/user": { id: "1", email: "person@example.com" },
      "/api/orgs": [
        { id: "2", name: "beta" },
        { id: "3", name: "Alpha" },
      ],
      "/api/config": { config: { provider: { ours: offered(model.baseURL), theirs: offered(elsewhere.baseURL) } } },
    }
    const server = yield* Effect.acquireDisposable(
      Effect.promise(() =>
        openAuthorizationServer({
          clientID: "tessaret-cli",
          lifetime,
          routes: { device_authorization: "/device/code", token: "/token" },
          before: async (request, response, origin): Promise<boolean> => {
            const { url = "", headers } = request
            const answer = (status: number, body: string) => {
              response.writeHead(status, { "content-type": "application/json" }).end(body)
              return true
            }
            if (about[url]) {
              asked.push(headers["x-org-id"])
              const isKnown: boolean = await server.knows(headers.authorization?.replace("Bearer ", ""))
              return answer(isKnown ? 200 : 401, JSON.stringify(about[url]))
            }
            if (!url.startsWith("/auth/device/")) return false
            const form = new URLSearchParams(JSON.parse(await text(request)))
            if (url.endsWith("/code")) form.set("scope", "openid offline_access")
            const forwarded = await fetch(origin + url.replace("/auth/device/token", "/token").replace("/auth", ""), {
              method: "POST",
              body: form,
            })
            return answer(forwarded.status, await forwarded.text())
          },
        }),
      ),
    )
    const variables = { TESSARET_HOSTED_URL: server.origin, TESSARET_HOSTED_MODELS_URL: model.baseURL }
    yield* Effect.gen(function* () {
      const { root } = yield* openFolder({ "a.txt": "" })
      yield* connecting(root, login("tessaret", "device", server.visit))
      const another = yield* openFolder({ "a.txt": "" })
      assert.nestedInclude(yield* prompt(another.root, "ours", "small"), answered)
      const token = model.requests.at(-1)!.headers["authorization"]?.replace("Bearer ", "")
      assert.isTrue(yield* Effect.promise(() => server.knows(token)))
      assert.strictEqual(asked.at(-1), "3")
      assert.isAbove(server.renewals.granted, 0)
      assert.strictEqual(server.renewals.refused, 0)
      assert.nestedInclude(yield* prompt(another.root, "theirs", "small"), answered)
      assert.notProperty(elsewhere.requests.at(-1)!.headers, "authorization")
    }).pipe(Effect.provide(engineWith(variables)))
  }),
)
