import { Effect } from "effect"
import { waitFor } from "../../config/Patience.ts"
import { entryPointOf } from "../../package/entryPointOf.ts"
import * as Npm from "../../package/Npm.ts"
import type { Install } from "./loadPackage.ts"

/** Installs packages for code outside effects. */
export const installer: Effect.Effect<Install, never, Npm.Service> = Effect.gen(function* () {
  const npm = yield* Npm.Service
  const run = Effect.runPromiseWith(yield* Effect.context<never>())
  return async (spec, entrance) => {
    const { directory, entrypoint } = await run(waitFor(`package ${spec}`)(npm.add(spec)))
    if (!entrance) return entrypoint
    const name = spec.replace(/(?!^)@.*$/, "")
    return entryPointOf(directory, { name: `${name}/${entrance}`, directory })
  }
})
