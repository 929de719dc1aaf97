import { Effect } from "effect"
import type * as FSUtil from "../foundation/filesystem/FSUtil.ts"

/** What stands at a path; nothing if there is nothing. */
export const statIfPresent = (files: FSUtil.Interface, path: string) =>
  Effect.catchIf(
    files.stat(path),
    ({ reason }) => reason._tag === "NotFound",
    () => Effect.undefined,
  )
