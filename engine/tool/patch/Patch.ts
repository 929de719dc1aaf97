/**
 * Changes of several files in one text, which finds its places by what stands there:
 *
 *     *** Begin Patch
 *     *** Update File: src/greeting.ts
 *     *** Move to: src/farewell.ts
 *     @@ export const greet = () => {
 *     -  return "Hello"
 *     +  return "Goodbye"
 *     *** Delete File: old.txt
 *     *** Add File: new.txt
 *     +first line
 *     *** End Patch
 */
import { Schema } from "effect"

export { applyHunksToFiles, applyPatch } from "./applyPatch.ts"
export { deriveNewContentsFromChunks } from "./deriveNewContentsFromChunks.ts"
export type { Chunk, Hunk } from "./Hunk.ts"
export { maybeParseApplyPatch, maybeParseApplyPatchVerified } from "./maybeParseApplyPatch.ts"
export { parsePatch, parseStrictly } from "./parsePatch.ts"

export const PatchSchema = Schema.Struct({
  patchText: Schema.String.annotate({
    description: "The full patch text that describes all changes to be made",
  }),
})
