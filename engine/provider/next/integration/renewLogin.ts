import { Clock, Effect } from "effect"
import type * as EffectFlock from "../../../foundation/lock/EffectFlock.ts"
import type * as Credential from "../Credential.ts"
import type { Login } from "./integrationDraft.ts"
import { AuthorizationError } from "./integrationErrors.ts"

/** In milliseconds. A token that ends sooner may not last for the request. */
const margin = 300_000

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
      const renewed = yield* refresh(present)
      yield* credentials.update(id, { value: renewed })
      return renewed
    })
    return yield* locks.withLock(renew, `credential:${id}`)
  }).pipe(Effect.mapError((cause) => new AuthorizationError({ cause })))
