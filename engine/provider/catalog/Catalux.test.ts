import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer, Logger, Scope } from "effect"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import * as Database from "../../foundation/database/Database.ts"
import * as Global from "../../foundation/environment/Global.ts"
import * as DurableEvents from "../../foundation/event/DurableEvents.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as EffectFlock from "../../foundation/lock/EffectFlock.ts"
import * as Hash from "../../foundation/lock/Hash.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { until } from "../../../desktop/testing/until.ts"
import * as Catalux from "./Catalux.ts"
import { snapshot } from "./scripts/writeSnapshot.ts"

const documentOf = (...ids: ReadonlyArray<string>): Catalux.CataluxDocument =>
  Object.fromEntries(ids.map((id) => [id, { id, name: id, models: {} }]))

interface Answer {
  readonly status?: number
  readonly body?: string | object
}

/** Gives one answer after the other, the last one for ever. */
const catalogueServer = (...answers: ReadonlyArray<Answer>) =>
  Effect.acquireRelease(
    Effect.promise(async () => {
      const requests: Array<string> = []
      const server = createServer((request, response) => {
        const { status = 200, body = documentOf("fetched") } = answers[requests.length] ?? answers.at(-1) ?? {}
        requests.push(`${request.url} ${request.headers["user-agent"]}`)
        response.writeHead(status).end(typeof body === "string" ? body : JSON.stringify(body))
      })
      await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening))
      return { server, requests, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/models` }
    }),
    ({ server }) => Effect.sync(() => server.close().closeAllConnections()),
  )

/** Engines of one user. */
const machine = Effect.fnUntraced(function* (contents: Readonly<Record<string, string>> = {}) {
  const fs = yield* FSUtil.Service
  const root = yield* fs.makeTempDirectoryScoped()
  for (const [name, text] of Object.entries(contents)) yield* fs.writeWithDirs(join(root, "cache", name), text)
  const directories = { ...Global.Path, cache: join(root, "cache"), state: join(root, "state") }
  const needed = LayerNode.group([FSUtil.node, Global.node, EffectFlock.node, EventV2.node, httpClient])
  const scope = yield* Scope.Scope
  return {
    at: (name: string) => join(root, "cache", name),
    start: (settings: Partial<Catalux.Settings> = {}) => {
      const all = { url: undefined, path: undefined, disableFetch: false, client: "desktop", ...settings }
      const layer = Catalux.layerOf(all).pipe(
        Layer.provideMerge(
          LayerNode.compile(needed, [
            [Global.node, Global.layerOf(directories)],
            [Database.node, Database.layerFromPath(":memory:")],
            [DurableEvents.node, DurableEvents.layerOf()],
          ]),
        ),
        Layer.provideMerge(Logger.layer([])),
      )
      return Effect.map(Layer.buildWithScope(Layer.fresh(layer), scope), (services) => ({
        run: <A, E>(work: Effect.Effect<A, E, Catalux.Service | EventV2.Service>): Effect.Effect<A, E> =>
          Effect.provideContext(work, services),
      }))
    },
  }
})

const live = <E>(name: string, test: () => Effect.Effect<void, E, FSUtil.Service | Scope.Scope>) =>
  it.live(name, () => Effect.provide(test(), LayerNode.compile(FSUtil.node)))

const cacheFileOf = (url: string) => `models-${Hash.fast(url)}.json`

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000)

live("the engine brings a catalogue of its own, which knows what its client packages know", () =>
  Effect.gen(function* () {
    const { run } = yield* (yield* machine()).start()
    const document = yield* run(Catalux.use.get())
    assert.includeMembers(Object.keys(document), ["anthropic", "openai", "google", "amazon-bedrock", "openrouter"])
    assert.deepStrictEqual(document, snapshot, "run catalog/scripts/writeSnapshot.ts")
    for (const { models } of Object.values(document)) assert.isNotEmpty(models)
  }),
)

live("a server that was busy at first delivers a newer one, and everybody hears of it", () =>
  Effect.gen(function* () {
    const { requests, url } = yield* catalogueServer({ status: 503 }, {})
    const { at, start } = yield* machine({ "models.json": "untouched" })
    const { run } = yield* start({ url, disableFetch: true })
    assert.notProperty(yield* run(Catalux.use.get()), "fetched")
    assert.isEmpty(requests)

    const engine = yield* start({ url })
    let heard = 0
    const listener = ({ type }: { readonly type: string }) =>
      Effect.sync(() => void (heard += Number(type === "catalux.refreshed")))
    yield* engine.run(Effect.asVoid(EventV2.use.listen(listener)))
    yield* Effect.promise(() => until(() => heard === 1))
    assert.strictEqual(requests.length, 2)
    assert.deepStrictEqual(yield* engine.run(Catalux.use.get()), documentOf("fetched"))
    assert.match(requests[0] ?? "", /^\/models\/api\.json tessaret\/[^/]+\/[^/]+\/desktop$/)
    assert.deepStrictEqual(yield* FSUtil.use.readJson(at(cacheFileOf(url))), documentOf("fetched"))
    assert.strictEqual(yield* FSUtil.use.readFileString(at("models.json")), "untouched")
  }),
)

describe("a bad answer leaves the good catalogue where it is", () => {
  for (const [name, answer, requested] of [
    ["a login page", { body: "<!doctype html><title>Log in</title>" }, 1],
    ["an error in place of the document", { body: { error: "maintenance" } }, 1],
    ["a busy server, asked three times", { status: 503 }, 3],
    ["a refusal, asked once", { status: 404 }, 1],
  ] as const)
    live(name, () =>
      Effect.gen(function* () {
        const { requests, url } = yield* catalogueServer(answer)
        const { start, at } = yield* machine({ [cacheFileOf(url)]: JSON.stringify(documentOf("good")) })
        const { run } = yield* start({ url })
        yield* run(Catalux.use.refresh(true))
        assert.strictEqual(requests.length, requested)
        assert.deepStrictEqual(yield* run(Catalux.use.get()), documentOf("good"))
        assert.deepStrictEqual(yield* FSUtil.use.readDirectory(at(".")), [cacheFileOf(url)])
      }),
    )
})

live("engines that start together fetch once, and all of them have the news", () =>
  Effect.gen(function* () {
    const { requests, url } = yield* catalogueServer({})
    const { start } = yield* machine()
    const begin = Effect.tap(start({ url }), ({ run }) => run(Catalux.use.get()))
    const engines = yield* Effect.all([begin, begin, begin], { concurrency: "unbounded" })
    for (const { run } of engines) {
      yield* run(Catalux.use.refresh())
      assert.deepStrictEqual(yield* run(Catalux.use.get()), documentOf("fetched"))
    }
    assert.strictEqual(requests.length, 1)
  }),
)

describe("a catalogue counts as fresh for five minutes", () => {
  for (const [age, requested] of [
    [4, 0],
    [6, 1],
  ] as const)
    live(`after ${age} minutes it is fetched ${requested === 0 ? "from the file" : "again"}`, () =>
      Effect.gen(function* () {
        const { requests, url } = yield* catalogueServer({})
        const { start, at } = yield* machine({ [cacheFileOf(url)]: JSON.stringify(documentOf("old")) })
        yield* FSUtil.use.utimes(at(cacheFileOf(url)), minutesAgo(age), minutesAgo(age))
        const { run } = yield* start({ url })
        yield* run(Catalux.use.refresh())
        assert.strictEqual(requests.length, requested)
      }),
    )
})

describe("files on the machine", () => {
  live("a damaged cache is removed", () =>
    Effect.gen(function* () {
      const { at, start } = yield* machine({ "models.json": '{"half":' })
      const { run } = yield* start()
      assert.property(yield* run(Catalux.use.get()), "openai")
      assert.isFalse(yield* FSUtil.use.exists(at("models.json")))
    }),
  )

  live("the operator's own file wins and is never touched", () =>
    Effect.gen(function* () {
      const { at, start } = yield* machine({ "own.json": "{}", "bad.json": "{", "models.json": '{"cached": {}}' })
      const own = yield* start({ path: at("own.json") })
      assert.deepStrictEqual(yield* own.run(Catalux.use.get()), {})
      const bad = yield* start({ path: at("bad.json") })
      assert.property(yield* bad.run(Catalux.use.get()), "openai")
      assert.strictEqual(yield* FSUtil.use.readFileString(at("bad.json")), "{")
    }),
  )
})
