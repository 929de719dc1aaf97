import { Layer } from "effect"
import * as Observability from "../foundation/log/Observability.ts"
import { appServices } from "./appServices.ts"
import { build } from "./AppNodeBuilderV1.ts"

/** The whole engine. */
export const AppLayer = Layer.provideMerge(build(appServices), Observability.layer)
