/** What the engine's own logins share: they are plugins, and plugins speak in promises. */
import { Deferred, Effect, Exit, Fiber, type Scope } from "effect"
import * as Auth from "../foundation/credential/Auth.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import type { LoginError } from "../foundation/login/LoginError.ts"
import * as Renewal from "../foundation/login/Renewal.ts"
import type { Authorization, AuthMethod, LoginResult } from "../plugin/PluginHooks.ts"

/** A login that waits for the person. */
export interface Begun {
  readonly url: string
  readonly instructions: string
  /** Gives what is to be stored, once the person is done. */
  readonly finish: Effect.Effect<LoginResult, LoginError>
}

interface Way extends Pick<AuthMethod, "label" | "prompts"> {
  /** What it needs, such as a port, goes with the scope. */
  readonly begin: (answers: Readonly<Record<string, string>>) => Effect.Effect<Begun, LoginError, Scope.Scope>
}

export type OauthLogin = typeof Auth.Oauth.Type

export interface LoginTools {
  readonly run: <A, E>(effect: Effect.Effect<A, E>) => Promise<A>
  /** Whoever begins a login a second time gives the first one up, and `dispose` the last. */
  readonly loginWith: (way: Way) => { readonly method: AuthMethod; readonly dispose: () => Promise<void> }
  readonly auth: Auth.Interface
  readonly renewal: Renewal.Interface
  /** Shows it to whoever sits at this machine. */
  readonly openPage: (url: string) => void
}

export const make = Effect.fnUntraced(function* (openPage: LoginTools["openPage"]) {
  const auth = yield* Auth.Service
  const renewal = yield* Renewal.Service
  const run = Effect.runPromiseWith(yield* Effect.context<never>())

  const loginWith: LoginTools["loginWith"] = ({ begin, ...others }) => {
    let running: Fiber.Fiber<LoginResult> | undefined
    const giveUp = Effect.suspend(() => (running ? Fiber.interrupt(running) : Effect.void))

    const failed = (error: LoginError) =>
      Effect.as(Effect.logWarning("a login failed", { login: others.label, error: errorMessage(error) }), {
        type: "failed",
      } as const)

    /** It goes on by itself: the browser may be back before anybody asks how it ended. */
    const authorize = Effect.fnUntraced(function* (
      answers: Readonly<Record<string, string>>,
    ): Effect.fn.Return<Authorization, LoginError> {
      yield* giveUp
      const begun = yield* Deferred.make<Begun, LoginError>()
      const login = Effect.onExit(begin(answers), (exit) => Deferred.done(begun, exit)).pipe(
        Effect.flatMap(({ finish }) => finish),
        Effect.scoped,
        Effect.catch(failed),
      )
      const fiber = yield* Effect.forkDetach(login)
      running = fiber
      const { url, instructions } = yield* Deferred.await(begun)
      const outcome = Effect.map(Fiber.await(fiber), (exit) =>
        Exit.isSuccess(exit) ? exit.value : ({ type: "failed" } as const),
      )
      return { url, instructions, method: "auto", callback: () => run(outcome) }
    })

    return {
      method: { type: "oauth", ...others, authorize: (answers = {}) => run(authorize(answers)) },
      dispose: () => run(giveUp),
    }
  }

  const tools: LoginTools = { run, loginWith, auth, renewal, openPage }
  return tools
})
