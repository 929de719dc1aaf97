import { assert, describe, it } from "@effect/vitest"
import { Effect, type Scope } from "effect"
import { join } from "node:path"
import { vi } from "vitest"
import * as Auth from "../credential/Auth.ts"
import * as Global from "../environment/Global.ts"
import * as FSUtil from "../filesystem/FSUtil.ts"
import * as LayerNode from "../service/LayerNode.ts"
import { LoginError } from "./LoginError.ts"
import * as Renewal from "./Renewal.ts"

type Login = typeof Auth.Oauth.Type
type Stored = Renewal.StoredLogin<Login, Auth.AuthError | LoginError>

const loginOf = (turn: number, expires = 0): Login => ({
  type: "oauth",
  access: `access-${turn}`,
  refresh: `refresh-${turn}`,
  expires,
})

/** Takes each refresh token once. Who sends an old one is logged out, whatever else they hold. */
const openProvider = (lifetime: number) => {
  const provider = { turn: 1, isLoggedOut: false }
  const renew = ({ refresh }: Login) =>
    Effect.gen(function* () {
      yield* Effect.sleep(5)
      provider.isLoggedOut ||= refresh !== `refresh-${provider.turn}`
      if (provider.isLoggedOut) return yield* new LoginError({ message: "invalid_grant" })
      return loginOf(++provider.turn, Date.now() + lifetime)
    })
  return { provider, renew }
}

/** Engines with one user's credentials. Each has its own services, as in a process of its own. */
const openEngines = Effect.fnUntraced(function* (count: number, renew: Stored["renew"]) {
  const root = yield* Effect.flatMap(FSUtil.Service, (files) => files.makeTempDirectoryScoped())
  const directories = Global.layerOf({ ...Global.Path, data: join(root, "data"), state: join(root, "state") })
  const openEngine = Effect.gen(function* () {
    const auth = yield* Auth.Service
    const renewal = yield* Renewal.Service
    const stored: Stored = {
      name: "acme",
      read: Effect.map(auth.get("acme"), (found) => (found?.type === "oauth" ? found : undefined)),
      replace: (old, login) => auth.replace("acme", old, login),
      renew,
    }
    return { auth, fresh: renewal.fresh(stored, 0) }
  })
  return yield* Effect.forEach(Array.from({ length: count }), () =>
    Effect.provide(
      openEngine,
      LayerNode.compile(LayerNode.group([Auth.node, Renewal.node]), [[Global.node, directories]]),
      { local: true },
    ),
  )
})

const live = <E>(name: string, test: () => Effect.Effect<void, E, FSUtil.Service | Scope.Scope>) =>
  it.live(name, () => Effect.provide(test(), LayerNode.compile(FSUtil.node)))

describe("a login", () => {
  live("lasts through many renewals in several engines at once", () =>
    Effect.gen(function* () {
      const { provider, renew } = openProvider(20)
      const engines = yield* openEngines(3, renew)
      yield* engines[0]!.auth.set("acme", loginOf(1))
      const requests = engines.flatMap(({ fresh }) => [fresh, fresh, fresh])
      for (let round = 0; round < 8; round++) {
        const logins = yield* Effect.all(requests, { concurrency: "unbounded" })
        for (const login of logins) assert.match(login?.access ?? "", /^access-\d+$/)
        yield* Effect.sleep(25)
      }
      assert.isFalse(provider.isLoggedOut)
      assert.isAbove(provider.turn, 8)
      assert.deepInclude(yield* engines[1]!.auth.get("acme"), { access: `access-${provider.turn}` })
    }),
  )

  live("that ends while it is renewed stays ended, and one to another account stays", () =>
    Effect.gen(function* () {
      for (const next of [undefined, loginOf(7, Date.now() + 60_000)]) {
        let meanwhile: Effect.Effect<void, Auth.AuthError> = Effect.void
        const [engine] = yield* openEngines(1, () =>
          Effect.as(
            Effect.suspend(() => meanwhile),
            loginOf(2),
          ),
        )
        const { auth, fresh } = engine!
        yield* auth.set("acme", loginOf(1))
        meanwhile = next ? auth.set("acme", next) : auth.remove("acme")
        assert.deepStrictEqual(yield* fresh, next)
        assert.deepStrictEqual(yield* auth.get("acme"), next)
      }
    }),
  )

  live("that the engine's host has handed over is renewed too, and stored nowhere", () =>
    Effect.gen(function* () {
      const { provider, renew } = openProvider(20)
      const [engine] = yield* openEngines(1, renew)
      const { auth, fresh } = engine!
      const own = loginOf(5)
      yield* auth.set("acme", own)
      yield* Effect.acquireRelease(
        Effect.sync(() => vi.stubEnv("TESSARET_AUTH_CONTENT", JSON.stringify({ acme: loginOf(1) }))),
        () => Effect.sync(() => vi.unstubAllEnvs()),
      )
      assert.strictEqual((yield* fresh)?.access, "access-2")
      yield* Effect.sleep(25)
      assert.strictEqual((yield* fresh)?.access, "access-3")
      assert.isFalse(provider.isLoggedOut)
      vi.unstubAllEnvs()
      assert.deepStrictEqual(yield* auth.get("acme"), own)
    }),
  )
})
