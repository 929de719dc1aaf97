import type { Diagnostic } from "./Diagnostic.ts"

type Range = Diagnostic["range"]

/** Something that a file declares. Where it stands is said in one of two ways. */
export interface DocumentSymbol {
  readonly name: string
  readonly range?: Range | undefined
  readonly location?: { readonly range: Range } | undefined
}
