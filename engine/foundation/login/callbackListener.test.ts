import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber } from "effect"
import { createServer } from "node:net"
import * as CallbackListener from "./callbackListener.ts"

const expected = { port: 0, path: "/callback", state: "right", provider: "A & B" }

const visit = (port: number, path: string, host = "127.0.0.1", init?: RequestInit) =>
  Effect.promise(async () => {
    const response = await fetch(`http://${host}:${port}${path}`, init)
    return { status: response.status, text: await response.text() }
  })

const isFree = (port: number) =>
  Effect.promise(
    () =>
      new Promise<boolean>((resolve) => {
        const server = createServer().on("error", () => resolve(false))
        server.listen(port, "127.0.0.1", () => server.close(() => resolve(true)))
      }),
  )

it.live("the person reads how the login ended once it has, at either address of this machine", () =>
  Effect.gen(function* () {
    for (const host of ["127.0.0.1", "[::1]"]) {
      const exchanged = yield* Deferred.make<string>()
      const [port, page] = yield* Effect.scoped(
        Effect.gen(function* () {
          const { port, receive } = yield* CallbackListener.listen(expected)
          const login = yield* Effect.forkChild(receive((code) => Effect.as(Deferred.await(exchanged), code)))
          const browser = yield* Effect.forkChild(visit(port, "/callback?code=c&state=right", host))
          yield* Effect.sleep(50)
          assert.isUndefined(browser.pollUnsafe())
          yield* Deferred.succeed(exchanged, "")
          assert.strictEqual(yield* Fiber.join(login), "c")
          return [port, yield* Fiber.join(browser)] as const
        }),
      )
      assert.include(page.text, "Tessaret is now connected to A &amp; B.")
      assert.isTrue(yield* isFree(port))
    }
  }),
)

it.live("nobody ends a login without its state", () =>
  Effect.gen(function* () {
    const { port, receive } = yield* CallbackListener.listen(expected)
    const login = yield* Effect.forkChild(receive(Effect.succeed))
    for (const path of ["/callback", "/callback?error=denied", "/callback?code=c&state=wrong", "/cancel"])
      assert.strictEqual((yield* visit(port, path)).status, 400, path)
    assert.strictEqual((yield* visit(port, "/other?code=c&state=right")).status, 404)
    yield* visit(port, "/callback?code=c&state=right")
    assert.strictEqual(yield* Fiber.join(login), "c")
  }).pipe(Effect.scoped),
)

it.live.each([
  ["a refusal", "/callback?state=right&error=denied&error_description=%3Cno%3E", "<no>", "&lt;no&gt;"],
  ["a callback without a code", "/callback?state=right", "Missing authorization code", "Missing authorization code"],
  ["an exchange that fails", "/callback?state=right&code=c", "refused: c", "refused: c"],
  ["its cancellation", "/cancel?state=right", "Login cancelled", "Login cancelled"],
] as const)("%s ends the login, and the page says why", ([, path, message, shown]) =>
  Effect.gen(function* () {
    const { port, receive } = yield* CallbackListener.listen(expected)
    const login = yield* Effect.forkChild(Effect.exit(receive((code) => Effect.fail({ message: `refused: ${code}` }))))
    assert.include((yield* visit(port, path)).text, shown)
    const exit = yield* Fiber.join(login)
    assert.isTrue(Exit.isFailure(exit) && String(exit.cause).includes(message), String(exit))
  }).pipe(Effect.scoped),
)

it.live("a token that only the page can see is brought by the page", () =>
  Effect.gen(function* () {
    const { port, receive } = yield* CallbackListener.listen({ ...expected, tokenPath: "/token" })
    const login = yield* Effect.forkChild(receive((token, { expires_in }) => Effect.succeed([token, expires_in])))
    assert.include((yield* visit(port, "/callback")).text, "Completing your A &amp; B authorization.")
    const bring = (report: object) =>
      visit(port, "/token", "127.0.0.1", { method: "POST", body: JSON.stringify(report) })
    assert.strictEqual((yield* bring({ access_token: "t", state: "wrong" })).status, 400)
    assert.strictEqual((yield* bring({ access_token: "t", expires_in: 5, state: "right" })).status, 200)
    assert.deepStrictEqual(yield* Fiber.join(login), ["t", "5"])
  }).pipe(Effect.scoped),
)

it.live("two logins share a port, and another program's port is an error", () =>
  Effect.gen(function* () {
    const one = yield* CallbackListener.listen(expected)
    const other = yield* CallbackListener.listen({ ...expected, port: one.port, state: "other" })
    const login = yield* Effect.forkChild(other.receive(Effect.succeed))
    yield* visit(one.port, "/callback?code=second&state=other")
    assert.strictEqual(yield* Fiber.join(login), "second")

    // One that nobody has at either address.
    const { port } = yield* Effect.scoped(CallbackListener.listen(expected))
    const foreign = createServer()
    yield* Effect.promise(() => new Promise<void>((resolve) => foreign.listen(port, "::1", resolve)))
    const error = yield* Effect.flip(CallbackListener.listen({ ...expected, port }))
    assert.include(error.message, `port ${port}`)
    assert.isTrue(yield* isFree(port))
    foreign.close()
  }).pipe(Effect.scoped),
)
