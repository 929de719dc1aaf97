/** Directories and repositories outside the project that agents of a location may read. */
import { Context, Effect, Layer, Schema } from "effect"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as Global from "../../foundation/environment/Global.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { requireWhole } from "../../foundation/requireWhole.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as State from "../../foundation/State.ts"
import * as Repository from "../../git/reference/Repository.ts"
import * as RepositoryCache from "../../git/reference/RepositoryCache.ts"
import { ReferenceUpdated } from "./registryEvents.ts"

const { Boolean, Literal, String, Struct } = Schema

const shown = { description: optionalOmitted(String), hidden: optionalOmitted(Boolean) }

export const LocalSource = Struct({ type: Literal("local"), path: String, ...shown }).annotate({
  identifier: "Reference.LocalSource",
})
export const GitSource = Struct({
  type: Literal("git"),
  /** As the user wrote it. */
  repository: String,
  branch: optionalOmitted(String),
  ...shown,
}).annotate({ identifier: "Reference.GitSource" })
export const Source = Schema.Union([LocalSource, GitSource]).annotate({ identifier: "Reference.Source" })
export type Source = typeof Source.Type

export const Info = Struct({
  name: String,
  /** Of a repository, the place of its checkout, which may still be on its way. */
  path: String,
  ...shown,
  source: Source,
}).annotate({ identifier: "Reference.Info" })
export type Info = typeof Info.Type

export { ReferenceUpdated as Updated }

export interface ReferenceDraft {
  readonly add: (name: string, source: Source) => void
  readonly remove: (name: string) => void
  readonly list: () => ReadonlyArray<readonly [name: string, source: Source]>
}

export interface Interface extends Pick<State.State<Map<string, Source>, ReferenceDraft>, "transform" | "reload"> {
  /** Doesn't wait for repositories. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Reference") {}

const isSource = Schema.is(Source)

const draftOf = (sources: Map<string, Source>): ReferenceDraft => ({
  add: (name, source) => {
    requireWhole(isSource(source), `the reference ${name}`)
    sources.set(name, source)
  },
  remove: (name) => void sources.delete(name),
  list: () => [...sources],
})

interface Checkout {
  readonly reference: Repository.RepositoryReference
  readonly branch: string | undefined
}

/** Nothing for a repository that can't be fetched. */
const checkoutOf = ({ repository, branch }: Extract<Source, { readonly type: "git" }>): Checkout | undefined => {
  try {
    if (branch !== undefined) Repository.validateBranch(branch)
    return { reference: Repository.parseRemote(repository), branch }
  } catch {
    return undefined
  }
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const { repos } = yield* Global.Service
    const cache = yield* RepositoryCache.Service
    const events = yield* EventV2.Service
    const here = Effect.provideService(Location.Service, yield* Location.Service)
    const scope = yield* Effect.scope
    let references: ReadonlyArray<Info> = []

    const fetch = Effect.fnUntraced(function* (name: string, repository: string, checkout: Checkout) {
      yield* cache.ensure({ ...checkout, refresh: true }).pipe(
        Effect.catchCause((cause) => Effect.logWarning("failed to materialize reference", { name, repository }, cause)),
        Effect.forkIn(scope, { startImmediately: true }),
      )
    })

    const infoOf = Effect.fnUntraced(function* ([name, source]: readonly [string, Source]) {
      const { description, hidden } = source
      const info = {
        name,
        ...(description !== undefined && { description }),
        ...(hidden !== undefined && { hidden }),
        source,
      }
      if (source.type === "local") return [{ ...info, path: source.path }]
      const checkout = checkoutOf(source)
      if (!checkout) return []
      yield* fetch(name, source.repository, checkout)
      return [{ ...info, path: Repository.cachePath(repos, checkout.reference, checkout.branch) }]
    })

    const state = State.create<Map<string, Source>, ReferenceDraft>({
      initial: () => new Map(),
      draft: draftOf,
      finalize: Effect.fnUntraced(function* (draft) {
        references = (yield* Effect.forEach(draft.list(), infoOf)).flat()
      }),
      announce: here(events.publish(ReferenceUpdated, {})),
    })

    return Service.of({
      transform: state.transform,
      reload: state.reload,
      list: Effect.fn("Reference.list")(() => Effect.sync(() => references)),
    })
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [Global.node, EventV2.node, RepositoryCache.node, Location.node],
})

export const use = serviceUse(Service)
