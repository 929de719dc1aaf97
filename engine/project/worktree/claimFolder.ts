import { Effect } from "effect"
import { rmdir } from "node:fs/promises"
import type * as FSUtil from "../../foundation/filesystem/FSUtil.ts"

/** Makes the folder of a copy at once, so that another copy of that name gets its own. False if there is one already. */
export const claimFolder = ({ makeDirectory }: FSUtil.Interface, directory: string) =>
  makeDirectory(directory).pipe(
    Effect.as(true),
    Effect.catchIf(
      ({ reason }) => reason._tag === "AlreadyExists",
      () => Effect.succeed(false),
    ),
  )

/** Gives a claimed folder back, unless something is in it by now. */
export const leaveFolder = (directory: string) => Effect.ignore(Effect.tryPromise(() => rmdir(directory)))
