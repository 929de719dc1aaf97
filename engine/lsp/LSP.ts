/** The language servers of a directory, as far as tools ask them. This engine starts none yet, so they have nothing to say. */
import { Context, Effect, Layer } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import type { Diagnostic } from "./Diagnostic.ts"
import type { DocumentSymbol } from "./DocumentSymbol.ts"

/** By the normalised path of their file. */
export type Diagnostics = Readonly<Record<string, ReadonlyArray<Diagnostic>>>

export interface Interface {
  /** Shows the servers how the file is now. With a mode, returns when they have looked at the file, or at everything. */
  readonly touchFile: (path: string, mode?: "document" | "full") => Effect.Effect<void>
  readonly diagnostics: () => Effect.Effect<Diagnostics>
  /** What the file declares, as all of its servers say. The address begins with "file:". */
  readonly documentSymbol: (uri: string) => Effect.Effect<ReadonlyArray<DocumentSymbol>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/LSP") {}

export const layer = Layer.succeed(Service, {
  touchFile: () => Effect.void,
  diagnostics: () => Effect.succeed({}),
  documentSymbol: () => Effect.succeed([]),
})

export const node = LayerNode.make({ service: Service, layer, deps: [] })
