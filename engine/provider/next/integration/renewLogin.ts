import { Effect } from "effect"
import type * as Renewal from "../../../foundation/login/Renewal.ts"
import type * as Credential from "../Credential.ts"
import { askForTokens, askLogin } from "./askLogin.ts"
import type { Login } from "./integrationDraft.ts"
import type { AuthorizationError } from "./integrationErrors.ts"

/** In milliseconds. A token that ends sooner may not last for the request. */
const margin = 300_000

interface Stores {
  readonly credentials: Credential.Interface
  readonly renewal: Renewal.Interface
}

/** The tokens of a connection, renewed if they are about to end. None when the user has disconnected it. */
export const renewLogin = (
  id: Credential.ID,
  refresh: NonNullable<Login["refresh"]>,
  { credentials, renewal }: Stores,
): Effect.Effect<Credential.OAuth | undefined, AuthorizationError> => {
  const stored: Renewal.StoredLogin<Credential.OAuth, AuthorizationError | Credential.KeptElsewhereError> = {
    name: `credential:${id}`,
    read: Effect.map(credentials.get(id), (info) => (info?.value.type === "oauth" ? info.value : undefined)),
    replace: (_, value) => credentials.update(id, { value }),
    renew: (login) => askForTokens(() => refresh(login)),
  }
  return askLogin(() => renewal.fresh(stored, margin))
}
