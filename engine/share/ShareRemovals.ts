/**
 * The shares of deleted sessions that the service hasn't deleted yet. Everybody with the link can still read them, so they
 * are kept until it has, also when the engine ends before that.
 */
import { Effect, Schema } from "effect"
import * as Hash from "../foundation/lock/Hash.ts"
import { conceal } from "../foundation/log/secrets.ts"
import type * as Storage from "../session/storage/Storage.ts"
import { ShareSchema } from "./ShareService.ts"

const folder = "share_removal"

/** The directory's configuration says which service it is. */
const Removal = Schema.Struct({ directory: Schema.String, share: ShareSchema })
type Removal = typeof Removal.Type

const decode = Schema.decodeUnknownEffect(Removal)

const keyOf = ({ share }: Removal) => [folder, Hash.fast(share.id)]

export const make = ({ list, read, remove, write }: Storage.Interface) => ({
  add: (removal: Removal) => write(keyOf(removal), removal),
  delete: (removal: Removal) => remove(keyOf(removal)),
  /** What can't be read counts as absent. */
  of: Effect.fnUntraced(function* (directory: string) {
    const keys = yield* list([folder])
    const found = yield* Effect.forEach(keys, (key) =>
      Effect.orElseSucceed(Effect.flatMap(read(key), decode), () => undefined),
    )
    const removals = found.filter((removal) => removal?.directory === directory) as ReadonlyArray<Removal>
    for (const { share } of removals) conceal(share.secret)
    return removals
  }),
})

export type ShareRemovals = ReturnType<typeof make>
