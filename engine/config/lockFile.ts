import { Effect } from "effect"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as EffectFlock from "../foundation/lock/EffectFlock.ts"

/** Keeps other engines from writing a configuration file between our reading it and our writing it. */
export const lockFile =
  (path: string) =>
  <A, E, R>(change: Effect.Effect<A, E, R>) =>
    Effect.gen(function* () {
      const locks = yield* EffectFlock.Service
      const file = yield* FSUtil.use.resolve(path)
      return yield* locks.brief.withLock(change, `config:${file}`)
    })
