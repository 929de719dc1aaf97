/** Logins whose authors write promises, and leave out of their tokens what the engine knows anyway. */
import { Effect, Predicate } from "effect"
import type * as Credential from "../../provider/next/Credential.ts"
import type { Authorization, Implementation, IntegrationDraft, Login } from "../../provider/next/Integration.ts"

/** An effect stays one; a value or a promise becomes one. */
const asEffect = <A>(work: () => unknown): Effect.Effect<A, unknown> =>
  Effect.flatMap(
    Effect.tryPromise(async () => ({ result: await work() })),
    ({ result }) => (Effect.isEffect(result) ? (result as Effect.Effect<A, unknown>) : Effect.succeed(result as A)),
  )

const completed = ({ integrationID, method, authorize, refresh, label }: Login): Login => {
  const tokens = (work: () => unknown) =>
    Effect.map(asEffect<Credential.OAuth>(work), (login): Credential.OAuth => ({
      ...login,
      type: "oauth",
      methodID: method.id,
    }))
  return {
    integrationID,
    method,
    authorize: (inputs) =>
      Effect.map(
        asEffect<Authorization>(() => authorize(inputs)),
        (authorization): Authorization => {
          if (authorization.mode === "code")
            return { ...authorization, callback: (code) => tokens(() => authorization.callback(code)) }
          const callback: unknown = authorization.callback
          return { ...authorization, callback: tokens(() => (Predicate.isFunction(callback) ? callback() : callback)) }
        },
      ),
    ...(refresh && { refresh: (login) => tokens(() => refresh(login)) }),
    ...(label && { label }),
  }
}

const isLogin = (implementation: Implementation): implementation is Login => "authorize" in implementation

export const withPromisedLogins = (draft: IntegrationDraft): IntegrationDraft => ({
  ...draft,
  method: {
    ...draft.method,
    update: (implementation) =>
      draft.method.update(isLogin(implementation) ? completed(implementation) : implementation),
  },
})
