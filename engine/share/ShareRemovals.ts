/**
 * Every share stands here from its beginning until the service has deleted it. Everybody with the link can read the session
 * as long as that: one that was deleted just before the engine ended, or while the service was away, is found again.
 */
import { Cause, Effect, Schema, Semaphore } from "effect"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import * as Hash from "../foundation/lock/Hash.ts"
import { conceal } from "../foundation/log/secrets.ts"
import type * as Storage from "../session/storage/Storage.ts"
import { Host, ShareSchema, type ShareService } from "./ShareService.ts"
import type { ShareStore } from "./ShareStore.ts"

const Removal = Schema.Struct({ sessionID: SessionID, host: Host, share: ShareSchema })

const decode = Schema.decodeUnknownEffect(Removal)

export const make = Effect.fnUntraced(function* (
  documents: Storage.Interface,
  service: ShareService,
  store: ShareStore,
) {
  const folder = ["share_removal", Hash.fast(yield* store.file)]
  const keyOf = ({ id }: ShareSchema) => [...folder, Hash.fast(id)]
  const oneAtATime = Semaphore.makeUnsafe(1).withPermit

  /** What can't be read counts as absent. */
  const find = (key: Storage.Key) => Effect.orElseSucceed(Effect.flatMap(documents.read(key), decode), () => undefined)

  const forget = (share: ShareSchema) =>
    Effect.ignore(documents.remove(keyOf(share)), { log: "Warn", message: "a deleted share can't be forgotten" })

  const removeUnlessShared = Effect.fnUntraced(function* (key: Storage.Key) {
    const removal = yield* find(key)
    if (!removal) return
    const { sessionID, host, share } = removal
    if ((yield* store.get(sessionID))?.id === share.id) return
    conceal(share.secret)
    yield* service.remove(share, host)
    yield* forget(share)
  })

  return {
    /** Where the share was created, if that is known. */
    hostOf: (share: ShareSchema) => Effect.map(find(keyOf(share)), (removal) => removal?.host),
    /** Goes where the share was created, whatever the user's settings say later. */
    remember: Effect.fnUntraced(
      function* (sessionID: SessionID, share: ShareSchema) {
        if ((yield* find(keyOf(share)))?.share.secret === share.secret) return
        yield* documents.write(keyOf(share), { sessionID, host: yield* service.host, share })
      },
      Effect.ignore({ log: "Warn", message: "a share can't be remembered" }),
    ),
    forget,
    /** Deletes the shares of all sessions that are shared no longer. What fails is tried again the next time. */
    catchUp: documents
      .list(folder)
      .pipe(
        Effect.flatMap(
          Effect.forEach((key) =>
            Effect.catchCause(removeUnlessShared(key), (cause) =>
              Effect.logWarning("a deleted session is still shared", { error: errorMessage(Cause.squash(cause)) }),
            ),
          ),
        ),
        oneAtATime,
        Effect.asVoid,
      ),
  }
})

export type ShareRemovals = Effect.Success<ReturnType<typeof make>>
