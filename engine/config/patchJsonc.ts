import { Predicate } from "effect"
import { editJsonc } from "./editJsonc.ts"

/** Lays a patch over a JSON text leaf by leaf. An `undefined` in the patch removes the key, `{}` changes nothing. */
export const patchJsonc = (text: string, patch: unknown, path: ReadonlyArray<string> = []): string =>
  Predicate.isObject(patch)
    ? Object.entries(patch).reduce((patched, [key, value]) => patchJsonc(patched, value, [...path, key]), text)
    : editJsonc(text, path, patch)
