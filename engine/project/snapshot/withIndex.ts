import { Effect } from "effect"
import { randomUUID } from "node:crypto"
import { join } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { copyIndex } from "../../git/copyIndex.ts"
import { seed } from "./createRepository.ts"
import { type Git, gitWith } from "./indexGit.ts"
import type { SnapshotRepository } from "./SnapshotRepository.ts"

/** What an operation starts from: the index as the last one left it, the user's own, or none. */
export type Start = "kept" | "user's" | "none"

/**
 * Git leaves a lock on an index when it is killed, and its children may go on writing. So each operation has a copy, which
 * takes the place of the index when all went well.
 */
export const withIndex = Effect.fnUntraced(function* <A, E, R>(
  repository: SnapshotRepository,
  start: Start,
  work: (git: Git) => Effect.Effect<A, E, R>,
) {
  const fs = yield* FSUtil.Service
  const kept = join(repository.gitdir, "index")
  const own = join(repository.gitdir, `${randomUUID()}.index`)
  const begin = {
    // A second name for the same file: git replaces indexes and never writes into them.
    kept: fs.link(kept, own).pipe(
      Effect.catch(() => copyIndex(fs, kept, own)),
      Effect.ignore,
    ),
    "user's": Effect.orDie(seed(repository, own)),
    none: Effect.void,
  }
  return yield* begin[start].pipe(
    Effect.andThen(work(gitWith(repository, own))),
    // An attempt that came to nothing may have lost entries.
    Effect.tap((result) => (result === "" ? Effect.void : Effect.ignore(fs.rename(own, kept)))),
    Effect.ensuring(
      Effect.forEach([own, `${own}.lock`], (file) => Effect.ignore(fs.remove(file, { force: true })), {
        discard: true,
      }),
    ),
  )
})
