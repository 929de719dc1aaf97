import { Schema } from "effect"
import { FreeMap } from "./values.ts"

/** What a plugin is started with. */
export const Options = FreeMap

/** A package with an optional version, a `file://` URL or a path relative to the declaring file; options may follow. */
export const Spec = Schema.Union([Schema.String, Schema.Tuple([Schema.String, Options])])
export type Spec = typeof Spec.Type
