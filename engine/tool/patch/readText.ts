import { Effect } from "effect"
import { joinBom } from "../../file/FileMutation.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { presentOf, textOf } from "../edit/FileChanges.ts"

/** The text of a file that is to be patched, with its byte-order mark. */
export const readText = Effect.fnUntraced(function* (path: string) {
  const file = presentOf(yield* FSUtil.use.readFile(path))
  return joinBom(yield* textOf(path, file), file.bom)
})
