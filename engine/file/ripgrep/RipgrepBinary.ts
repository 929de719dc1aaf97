/** Finds the ripgrep that the engine runs: the user's own, or the one that is installed with the engine. */
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { which } from "../which.ts"

export interface Interface {
  /** Looked up once for each process. */
  readonly filepath: Effect.Effect<string>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/RipgrepBinary") {}

/** The package can't be loaded where it has no program for the machine. */
const installed = Effect.promise(() =>
  import("@vscode/ripgrep").then(
    ({ rgPath }) => rgPath,
    (cause: unknown) => {
      throw new Error(`unsupported platform for ripgrep: ${process.arch}-${process.platform}`, { cause })
    },
  ),
)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const find = Effect.suspend(() => {
      const own = which(process.platform === "win32" ? "rg.exe" : "rg")
      return own === undefined ? installed : Effect.succeed(own)
    })
    return Service.of({ filepath: yield* Effect.cached(find) })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [] })
