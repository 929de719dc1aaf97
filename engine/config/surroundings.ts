import { Effect, Schema } from "effect"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import { Flag } from "../foundation/environment/Flag.ts"
import type { Surroundings } from "./deriveKeys.ts"
import * as ConfigPermissionV1 from "./document/ConfigPermissionV1.ts"
import type { MergedConfig } from "./MergedConfig.ts"
import { systemUsername } from "./systemUsername.ts"

const decodePermission = Schema.decodeUnknownSync(ConfigPermissionV1.Info)

const permission = Effect.suspend(() => {
  const rules = Flag.TESSARET_PERMISSION
  return rules ? Effect.try(() => decodePermission(JSON.parse(rules))) : Effect.undefined
}).pipe(
  Effect.tapError(({ cause }) =>
    Effect.logWarning("TESSARET_PERMISSION contains invalid JSON, skipping", { error: errorMessage(cause) }),
  ),
  Effect.orElseSucceed(() => undefined),
)

const systemName = Effect.try(systemUsername).pipe(
  Effect.tapError(({ cause }) =>
    Effect.logWarning("failed to read system username, using fallback", { error: errorMessage(cause) }),
  ),
  Effect.orElseSucceed(() => "user"),
)

/** Read at each load: the environment may have changed. */
export const surroundingsOf = ({ username }: MergedConfig): Effect.Effect<Surroundings> =>
  Effect.all({
    permission,
    username: username ? Effect.succeed(username) : systemName,
    disableAutocompact: Effect.sync(() => Flag.TESSARET_DISABLE_AUTOCOMPACT),
    disablePrune: Effect.sync(() => Flag.TESSARET_DISABLE_PRUNE),
  })
