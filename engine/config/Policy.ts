/** What may be used at a location: `yield* Policy.use.evaluate("provider.use", "openai", "allow")`. */
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as Wildcard from "../foundation/Wildcard.ts"
import type { Statement, Verdict } from "./document/ConfigPolicy.ts"

export { Statement as Info, Verdict as Effect } from "./document/ConfigPolicy.ts"

export interface Interface {
  /** Replaces all statements. Later ones win over earlier ones. */
  readonly load: (statements: ReadonlyArray<Statement>) => Effect.Effect<void>
  /**
   * Tells whether anything is loaded, not whether a statement would match a given request.
   */
  readonly hasStatements: () => boolean
  /** The fallback holds where no statement matches. */
  readonly evaluate: (action: string, resource: string, fallback: Verdict) => Effect.Effect<Verdict>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Policy") {}

export const layer = Layer.sync(Service, () => {
  // Lives as long as the built service, so whoever shares that service sees the last list loaded.
  let loaded: ReadonlyArray<Statement> = []
  return Service.of({
    load: Effect.fn("Policy.load")((statements) =>
      Effect.sync(() => {
        // The copy keeps the policy as it was loaded, even if the caller changes its own array
        // afterwards.
        loaded = [...statements]
      }),
    ),
    hasStatements: () => loaded.length > 0,
    evaluate: Effect.fn("Policy.evaluate")((action, resource, fallback) =>
      Effect.sync(() => {
        const matches = (statement: Statement) =>
          Wildcard.match(action, statement.action) && Wildcard.match(resource, statement.resource)
        // Searches from the end: with allow `*` before deny `openai`, openai stops at the deny,
        // while anthropic goes on to the allow. An empty list finds nothing and leaves the
        // fallback.
        return loaded.findLast(matches)?.effect ?? fallback
      }),
    ),
  })
})

export const node = makeLocationNode({ service: Service, layer, deps: [] })

export const use = serviceUse(Service)
