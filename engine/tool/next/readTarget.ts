import { Effect } from "effect"
import type { Target } from "../../file/LocationMutation.ts"
import type * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as FileChanges from "../edit/FileChanges.ts"
import { Refusal } from "../Refusal.ts"

/** A file that is to be changed. Pipes and devices may never end. */
export const readTarget = Effect.fnUntraced(function* (files: FSUtil.Interface, { canonical, resource }: Target) {
  if (!(yield* files.isFile(canonical))) return yield* new Refusal({ message: `Path is not a file: ${resource}` })
  return FileChanges.presentOf(yield* files.readFile(canonical))
})
