import { Layer } from "effect"
import * as Observability from "../foundation/log/Observability.ts"
import { appServices } from "./appServices.ts"
import * as EngineAccess from "../plugin/EngineAccess.ts"
import { build } from "./AppNodeBuilderV1.ts"
import { engineAccess } from "./engineAccess.ts"

/** The whole engine. */
export const AppLayer = Layer.provideMerge(build(appServices, [[EngineAccess.node, engineAccess]]), Observability.layer)
