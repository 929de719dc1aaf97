import { assert, describe, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Result, Scope } from "effect"
import { TestClock } from "effect/testing"
import { afterEach, vi } from "vitest"
import { CredentialTable } from "../../foundation/database/tables/credential.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import type * as Credential from "./Credential.ts"
import * as Integration from "./Integration.ts"
import { nextMachine } from "./testing/nextMachine.ts"

afterEach(() => vi.unstubAllEnvs())

const acme = Integration.ID.make("acme")
const methodID = Integration.MethodID.make("browser")
const hour = 3_600_000

const tokens = (changes: Partial<Credential.OAuth> = {}): Credential.OAuth => ({
  type: "oauth",
  methodID,
  refresh: "refresh-1",
  access: "access-1",
  expires: hour,
  ...changes,
})

const inputs = {}

/** An integration that takes a key, a variable, and the login at hand. */
const withLogin = (login: Partial<Integration.Login> = {}) =>
  Effect.gen(function* () {
    const machine = yield* nextMachine()
    yield* machine.integration.transform(({ update, method }) => {
      update(acme, (ref) => {
        ref.name = "Acme"
      })
      method.update({ integrationID: acme, method: { type: "key" } })
      method.update({ integrationID: acme, method: { type: "env", names: ["ACME_KEY", "ACME_TOKEN"] } })
      method.update({
        integrationID: acme,
        method: { id: methodID, type: "oauth", label: "Browser" },
        authorize: () => Effect.die(new Error("not used")),
        ...login,
      })
    })
    const { connection, attempt } = machine.integration
    return { ...machine, connection, attempt, begin: connection.oauth({ integrationID: acme, methodID, inputs }) }
  })

/** The user brings back a code. */
const byCode = (callback: (code: string) => Effect.Effect<Credential.OAuth, unknown>): Partial<Integration.Login> => ({
  authorize: () => Effect.succeed({ url: "https://acme.example", instructions: "Go", mode: "code", callback }),
})

const live = <E>(name: string, test: () => Effect.Effect<void, E, FSUtil.Service | Scope.Scope>) =>
  it.effect(name, () => Effect.provide(test(), LayerNode.compile(FSUtil.node)))

/** Renewals wait for files, which take real time, and for one another. */
const joinInTime = Effect.fnUntraced(function* <A, E>(fiber: Fiber.Fiber<A, E>) {
  while (!fiber.pollUnsafe()) {
    yield* TestClock.adjust("1 second")
    yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 5)))
  }
  return yield* Fiber.join(fiber)
})

describe("connections", () => {
  live("tokens of a login that isn't offered any more go nowhere", () =>
    Effect.gen(function* () {
      const { integration, connection } = yield* withLogin()
      const url = "https://acme.example"
      assert.deepStrictEqual(connection.destination(acme, tokens(), url), {})
      yield* integration.transform(({ remove }) => remove(acme))
      assert.isUndefined(connection.destination(acme, tokens(), url))
    }),
  )

  live("what the user stored goes before the environment, and a new key replaces the old login", () =>
    Effect.gen(function* () {
      const { integration, connection, credentials } = yield* withLogin()
      assert.isUndefined(yield* connection.active(acme))
      vi.stubEnv("ACME_KEY", "")
      vi.stubEnv("ACME_TOKEN", "from-the-environment")
      const variable = yield* connection.active(acme)
      assert.deepStrictEqual(variable, { type: "env", name: "ACME_TOKEN" })
      assert.deepStrictEqual(yield* connection.resolve(variable!), { type: "key", key: "from-the-environment" })

      yield* credentials.create({ integrationID: acme, value: tokens() })
      yield* connection.key({ integrationID: acme, key: "stored-key", label: "Work" })
      const info = yield* integration.get(acme)
      assert.deepStrictEqual(
        info?.connections.map((known) => (known.type === "env" ? known.name : known.label)),
        ["Work", "ACME_TOKEN"],
      )
      const [stored] = info?.connections ?? []
      assert.deepStrictEqual(yield* connection.resolve(stored!), { type: "key", key: "stored-key" })
    }),
  )

  live("a key that Auth keeps counts too, without what else was stored with it", () =>
    Effect.gen(function* () {
      const { integration, credentials } = yield* nextMachine({
        credentials: {
          acme: { type: "api", key: "key-of-the-host", metadata: { token: "secret" } },
          other: { type: "oauth", access: "a", refresh: "r", expires: 0 },
        },
      })
      const { active, resolve, key, remove } = integration.connection
      const kept = yield* active(acme)
      assert.deepStrictEqual(yield* resolve(kept!), { type: "key", key: "key-of-the-host" })
      assert.isUndefined(yield* active(Integration.ID.make("other")))

      yield* integration.transform(({ method }) => method.update({ integrationID: acme, method: { type: "key" } }))
      yield* key({ integrationID: acme, key: "newer" })
      const [own] = (yield* integration.get(acme))?.connections ?? []
      assert.deepStrictEqual(yield* resolve(own!), { type: "key", key: "newer" })

      const [first, second] = yield* credentials.list(acme)
      assert.strictEqual((yield* Effect.flip(remove(first!.id)))._tag, "Credential.KeptElsewhere")
      yield* remove(second!.id)
      assert.deepStrictEqual(yield* active(acme), kept)
    }),
  )
})

live("each change of a connection is told, and a damaged one costs nobody else theirs", () =>
  Effect.gen(function* () {
    const { connection, integration, events, database } = yield* withLogin()
    const heard: Array<string> = []
    yield* Effect.asVoid(
      events.listen(({ type, location }) => Effect.sync(() => heard.push(`${type} in ${location?.directory}`))),
    )
    const told = ["integration.connection.updated in /project", "integration.updated in /project"]
    yield* connection.key({ integrationID: acme, key: "stored-key" })
    assert.deepStrictEqual(heard.splice(0), told)
    const damaged = { id: "cred_x", integration_id: "other", label: "x", value: { type: "unheard of" } }
    yield* Effect.orDie(database.db.insert(CredentialTable).values(damaged))
    const [stored] = (yield* integration.list())[0]?.connections ?? []
    assert.strictEqual(stored?.type, "credential")
    if (stored?.type === "credential") yield* connection.remove(stored.id)
    assert.deepStrictEqual(heard, told)
    assert.isUndefined(yield* connection.active(acme))
  }),
)

describe("a login", () => {
  live("that is about to end is renewed once, whoever asks", () =>
    Effect.gen(function* () {
      let renewals = 0
      const { credentials, connection } = yield* withLogin({
        refresh: ({ refresh }) =>
          Effect.suspend(() => {
            renewals++
            if (refresh !== "refresh-1") return Effect.fail("used twice")
            return Effect.as(Effect.yieldNow, tokens({ refresh: "refresh-2", access: "access-2", expires: 2 * hour }))
          }),
      })
      yield* credentials.create({ integrationID: acme, value: tokens() })
      const active = (yield* connection.active(acme))!
      const accessNow = Effect.map(connection.resolve(active), (value) => value?.type === "oauth" && value.access)
      yield* TestClock.adjust(hour - 300_001)
      assert.strictEqual(yield* accessNow, "access-1")
      yield* TestClock.adjust(1)
      const all = Effect.all([accessNow, accessNow, accessNow], { concurrency: "unbounded" })
      const renewed = yield* Effect.forkChild(all)
      yield* Effect.promise(() => vi.waitFor(() => assert.strictEqual(renewals, 1)))
      assert.deepStrictEqual(yield* joinInTime(renewed), ["access-2", "access-2", "access-2"])
      assert.strictEqual(renewals, 1)
    }),
  )

  live("is renewed to the end, also when its folder is closed meanwhile", () =>
    Effect.gen(function* () {
      const { credentials, openFolder } = yield* nextMachine()
      const { integration, close } = yield* openFolder
      const answer = yield* Deferred.make<Credential.OAuth>()
      let isAsked = false
      const refresh = () => {
        isAsked = true
        return Deferred.await(answer)
      }
      const method = { id: methodID, type: "oauth", label: "Browser" } as const
      yield* integration.transform((draft) =>
        draft.method.update({ integrationID: acme, method, authorize: () => Effect.never, refresh }),
      )
      const { id } = yield* credentials.create({ integrationID: acme, value: tokens({ expires: 0 }) })
      yield* Effect.forkChild(integration.connection.resolve({ type: "credential", id, label: "default" }))
      yield* Effect.promise(() => vi.waitFor(() => assert.isTrue(isAsked)))
      yield* close
      yield* Deferred.succeed(answer, tokens({ refresh: "refresh-2" }))
      const isStored = Effect.map(credentials.get(id), (info) => JSON.stringify(info?.value).includes("refresh-2"))
      while (!(yield* isStored)) yield* Effect.yieldNow
    }),
  )

  live("that was renewed is stored as soon as the database can be written again", () =>
    Effect.gen(function* () {
      let block: Effect.Effect<unknown> = Effect.void
      const refresh = () => Effect.as(block, tokens({ access: "access-2" }))
      const { credentials, connection, database } = yield* withLogin({ refresh })
      const run = (statement: string) => Effect.orDie(database.db.run(statement))
      const isFree = Effect.forkDetach(Effect.delay(run("DROP TRIGGER full"), "10 seconds"))
      block = Effect.andThen(
        run("CREATE TRIGGER full BEFORE UPDATE ON credential BEGIN SELECT RAISE(FAIL, 'disk is full'); END"),
        isFree,
      )
      const { id } = yield* credentials.create({ integrationID: acme, value: tokens({ expires: 0 }) })
      const renewal = yield* Effect.forkChild(connection.resolve({ type: "credential", id, label: "default" }))
      assert.deepInclude(yield* joinInTime(renewal), { access: "access-2" })
      assert.deepInclude((yield* credentials.get(id))?.value, { access: "access-2" })
    }),
  )

  const failures: ReadonlyArray<readonly [string, () => Effect.Effect<Credential.OAuth, unknown>, string]> = [
    ["throws", () => assert.fail("boom"), "boom"],
    ["rejects", () => Effect.tryPromise(() => Promise.reject(new Error("boom"))), "boom"],
    ["finds no network", () => Effect.die(new Error("fetch failed", { cause: new Error("offline") })), "offline"],
    ["brings something else", () => Effect.succeed({ access: "a" } as never), "no tokens that can be used"],
    ["never answers", () => Effect.never, "doesn't answer"],
  ]
  for (const [what, refresh, reason] of failures)
    live(`stays as it was when its renewal ${what}`, () =>
      Effect.gen(function* () {
        const { credentials, connection } = yield* withLogin({ refresh })
        const { id, value } = yield* credentials.create({ integrationID: acme, value: tokens({ expires: 0 }) })
        const renewal = yield* Effect.forkChild(
          Effect.flip(connection.resolve({ type: "credential", id, label: "default" })),
        )
        assert.include((yield* joinInTime(renewal)).message, reason)
        assert.deepStrictEqual((yield* credentials.get(id))?.value, value)
      }),
    )

  live("ends with the code that the user brings back", () =>
    Effect.gen(function* () {
      const codes: Array<string> = []
      const { begin, attempt, connection } = yield* withLogin({
        ...byCode((code) => Effect.sync(() => (codes.push(code), tokens()))),
        label: ({ access }) => `account of ${access}`,
      })
      const { attemptID, mode } = yield* begin
      assert.strictEqual(mode, "code")
      assert.strictEqual((yield* Effect.flip(attempt.complete({ attemptID })))._tag, "Integration.CodeRequired")
      assert.strictEqual((yield* attempt.status(attemptID)).status, "pending")
      yield* attempt.complete({ attemptID, code: "1234" })
      yield* attempt.complete({ attemptID, code: "1234" })
      assert.deepStrictEqual(codes, ["1234"])
      assert.strictEqual((yield* attempt.status(attemptID)).status, "complete")
      assert.deepInclude(yield* connection.active(acme), { label: "account of access-1" })
    }),
  )

  live("by itself is complete when its connection can be used, and a failed one tells why", () =>
    Effect.gen(function* () {
      const answer = yield* Deferred.make<Credential.OAuth, Error>()
      const { begin, attempt, connection } = yield* withLogin({
        authorize: () =>
          Effect.succeed({ url: "u", instructions: "i", mode: "auto", callback: Deferred.await(answer) }),
      })
      const first = yield* begin
      const exit = yield* Effect.exit(attempt.complete(first))
      assert.include(String(exit), "OAuth attempt already completing")
      yield* Deferred.succeed(answer, tokens())
      while ((yield* attempt.status(first.attemptID)).status === "pending") yield* Effect.yieldNow
      assert.isDefined(yield* connection.active(acme))

      const { begin: again, attempt: others } = yield* withLogin(byCode(() => Effect.fail("wrong code")))
      const { attemptID } = yield* again
      const failure = yield* Effect.flip(others.complete({ attemptID, code: "x" }))
      assert.deepInclude(failure, { _tag: "Integration.Authorization", message: "wrong code" })
      assert.deepInclude(yield* others.status(attemptID), { status: "failed", message: "wrong code" })
    }),
  )

  live("that takes too long fails and leaves nothing behind", () =>
    Effect.gen(function* () {
      let isOpen = false
      const authorize = () =>
        Effect.acquireRelease(
          Effect.sync(() => {
            isOpen = true
            return { url: "u", instructions: "i", mode: "code", callback: () => Effect.never } as const
          }),
          () => Effect.sync(() => (isOpen = false)),
        )
      const { begin, attempt, connection } = yield* withLogin({ authorize })
      const { attemptID } = yield* begin
      const completing = yield* Effect.forkChild(Effect.result(attempt.complete({ attemptID, code: "x" })))
      yield* TestClock.adjust("10 minutes")
      const outcome = yield* Fiber.join(completing)
      assert.isTrue(Result.isFailure(outcome))
      assert.isFalse(isOpen)
      assert.strictEqual((yield* attempt.status(attemptID)).status, "expired")
      assert.isUndefined(yield* connection.active(acme))
      yield* TestClock.adjust("1 minute")
      assert.isTrue(Exit.isFailure(yield* Effect.exit(attempt.status(attemptID))))

      const cancelled = yield* begin
      yield* attempt.cancel(cancelled.attemptID)
      assert.isFalse(isOpen)
      assert.include(String(yield* Effect.exit(attempt.status(cancelled.attemptID))), "OAuth attempt not found")
    }),
  )
})
