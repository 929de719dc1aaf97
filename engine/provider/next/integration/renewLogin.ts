import { Clock, Effect, Schedule } from "effect"
import type * as EffectFlock from "../../../foundation/lock/EffectFlock.ts"
import type * as Credential from "../Credential.ts"
import { askForTokens, askLogin } from "./askLogin.ts"
import type { Login } from "./integrationDraft.ts"
import { AuthorizationError } from "./integrationErrors.ts"

/** In milliseconds. A token that ends sooner may not last for the request. */
const margin = 300_000

/** All who need the login wait for its provider. */
const patience = "30 seconds"

/** The old tokens are worth nothing by then. A full disk or a database that somebody else holds may pass. */
const untilStored = { schedule: Schedule.spaced("1 second"), times: 20 }

const noAnswer = () => new AuthorizationError({ cause: new Error("The provider doesn't answer.") })

const isOld = ({ expires }: Credential.OAuth) => Effect.map(Clock.currentTimeMillis, (now) => expires <= now + margin)

interface Stores {
  readonly credentials: Credential.Interface
  readonly locks: EffectFlock.Interface
}

/**
 * The one place where the tokens of a connection are renewed. Of two renewals at once, the second would be refused and would
 * end the login: whoever comes later takes what the first one has stored, in this process or another.
 */
export const renewLogin = (
  { id, value }: Credential.Info & { readonly value: Credential.OAuth },
  refresh: NonNullable<Login["refresh"]>,
  { credentials, locks }: Stores,
): Effect.Effect<Credential.Value | undefined, AuthorizationError> =>
  Effect.gen(function* () {
    if (!(yield* isOld(value))) return value
    const renew = Effect.gen(function* () {
      const present = (yield* credentials.get(id))?.value
      if (present?.type !== "oauth" || !(yield* isOld(present))) return present
      // Where nothing can be stored just now, this fails: the new tokens would be lost, and the old ones worth nothing.
      yield* credentials.update(id, { value: present })
      const renewed = yield* askForTokens(() => refresh(present)).pipe(
        Effect.timeoutOrElse({ duration: patience, orElse: () => Effect.fail(noAnswer()) }),
      )
      yield* Effect.retry(Effect.sandbox(credentials.update(id, { value: renewed })), untilStored)
      return renewed
    })
    return yield* askLogin(() => locks.brief.withLock(renew, `credential:${id}`))
  })
