/** What language servers and formatters are found and installed with. */
import { Effect } from "effect"
import * as Global from "../foundation/environment/Global.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import * as Npm from "../package/Npm.ts"

export interface Means {
  readonly flags: RuntimeFlags.Interface
  /** The folder of the programs that the engine has installed itself. */
  readonly bin: string
  /** The path of a package's executable. The package is installed if need be; nothing when that fails. */
  readonly packageExecutable: (pkg: string, name?: string) => Promise<string | undefined>
}

export const make: Effect.Effect<Means, never, Npm.Service | Global.Service | RuntimeFlags.Service> = Effect.gen(
  function* () {
    const packages = yield* Npm.Service
    const run = Effect.runPromiseWith(yield* Effect.context<never>())
    return {
      flags: yield* RuntimeFlags.Service,
      bin: (yield* Global.Service).bin,
      packageExecutable: (pkg, name) => run(packages.which(pkg, name)),
    }
  },
)

export const needed = [Npm.node, Global.node, RuntimeFlags.node] as const
