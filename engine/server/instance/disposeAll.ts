import { Cause, Effect } from "effect"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import { GlobalBus } from "../../foundation/event/GlobalBus.ts"
import * as InstanceStore from "../../project/InstanceStore.ts"

/** Everybody learns that whatever they know of open directories is out of date. */
const emitGlobalDisposed = Effect.sync(() => {
  GlobalBus.emit("event", { directory: "global", payload: { type: "global.disposed", properties: {} } })
})

/** Closes every directory. */
export const disposeAllInstancesAndEmitGlobalDisposed = Effect.fn("Server.disposeAllInstancesAndEmitGlobalDisposed")(
  function* ({ swallowErrors }: { readonly swallowErrors: boolean }) {
    const disposal = InstanceStore.use.disposeAll()
    yield* swallowErrors
      ? Effect.catchCause(disposal, (cause) =>
          Effect.logWarning("global disposal failed", { cause: errorMessage(Cause.squash(cause)) }),
        )
      : disposal
    yield* emitGlobalDisposed
  },
  Effect.uninterruptible,
)
