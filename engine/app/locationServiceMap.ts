import { Context, Effect, Fiber, Layer, RcMap, type Scope } from "effect"
import * as Location from "../foundation/event/Location.ts"
import { registerDisposer } from "../foundation/instance/instanceRegistry.ts"
import { outsideRequest } from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { tags } from "../foundation/service/Node.ts"
import { boundNode } from "../project/boundNode.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"

/** Equal locations are one key, however they were written. */
const keyOf = ({ directory, workspaceID }: Location.Ref): Location.Ref =>
  workspaceID === undefined ? { directory } : { directory, workspaceID }

const servicesIn = ({ kind, dependencies, ...node }: LayerNode.Any): ReadonlyArray<Context.Key<any, any>> => {
  if (kind === "group") return dependencies.flatMap(servicesIn)
  return "service" in node && node.service ? [node.service] : []
}

const namesIn = ({ kind, name, dependencies }: LayerNode.Any): ReadonlyArray<string> =>
  kind === "group" ? dependencies.flatMap(namesIn) : [name]

const select = <ROut>(all: Context.Context<any>, wanted: LayerNode.Node<ROut, unknown>) =>
  servicesIn(wanted as LayerNode.Any).reduce(
    (found, key) => Context.add(found, key, Context.getUnsafe(all, key)),
    Context.empty() as Context.Context<any>,
  ) as Context.Context<ROut>

/** What the services of one location share. Each is built when it is first named, with those that it needs. */
interface Place {
  readonly scope: Scope.Scope
  readonly memoMap: Layer.MemoMap
  readonly replacements: ReadonlyArray<LayerNode.Replacement>
  /** By the names of what was asked for. */
  readonly built: Map<string, Fiber.Fiber<Context.Context<any>, unknown>>
}

/** The services of the whole process, which a location's own lean on, are those of the graph that holds the map. */
export const buildLocationServiceMap = (replacements: ReadonlyArray<LayerNode.Replacement> = []) =>
  Layer.effect(
    LocationServiceMap.Service,
    Effect.gen(function* () {
      const memoMap = yield* Layer.CurrentMemoMap

      const locations = yield* RcMap.make({
        idleTimeToLive: "60 minutes",
        lookup: Effect.fnUntraced(function* (location: Location.Ref) {
          yield* Effect.logInfo("booting location services", location)
          const place: Place = {
            scope: yield* Effect.scope,
            memoMap: yield* Layer.makeMemoMap,
            replacements: [...replacements, [LocationServiceMap.node, itself], [Location.node, boundNode(location)]],
            built: new Map(),
          }
          return place
        }, outsideRequest),
      })
      const invalidate = (location: Location.Ref) => RcMap.invalidate(locations, keyOf(location))

      /** By the names of what was asked for. With a layer of its own, each location would keep hundreds of scopes. */
      const sharedLayers = new Map<string, Layer.Layer<any, unknown>>()

      const build = Effect.fnUntraced(function* (place: Place, wanted: LayerNode.Any, key: string) {
        const { node, hoisted } = LayerNode.hoist(wanted, tags.values.global, place.replacements)
        const sharedLayer = sharedLayers.get(key) ?? LayerNode.compile(hoisted)
        sharedLayers.set(key, sharedLayer)
        const shared = yield* Layer.buildWithMemoMap(sharedLayer, memoMap, place.scope)
        const own = Layer.buildWithMemoMap(LayerNode.compile(node), place.memoMap, place.scope)
        return Context.merge(shared, yield* Effect.provideContext(own, shared))
      }, outsideRequest)

      /** Whoever asks first may leave before the services are there: others wait for them too. */
      const servicesFor = Effect.fnUntraced(function* (place: Place, wanted: LayerNode.Any) {
        const { built } = place
        const key = namesIn(wanted).join("\n")
        // The next one who asks tries again. What others use of the location goes on.
        const forget = Effect.sync(() => built.delete(key))
        const fiber =
          built.get(key) ??
          (yield* build(place, wanted, key).pipe(
            Effect.onError(() => forget),
            Effect.forkIn(place.scope),
          ))
        built.set(key, fiber)
        return yield* Fiber.join(fiber)
      })

      const map = LocationServiceMap.Service.of({
        get: (location, wanted) =>
          RcMap.get(locations, keyOf(location)).pipe(
            Effect.flatMap((place) => servicesFor(place, wanted as LayerNode.Any)),
            Effect.orDie,
            Effect.map((all) => select(all, wanted)),
            Layer.effectContext,
          ),
        invalidate,
        touch: (location) => RcMap.touch(locations, keyOf(location)),
      })
      const itself = Layer.succeed(LocationServiceMap.Service, map)

      /** A directory also has services for each workspace that lies there. */
      const close = Effect.fnUntraced(function* (directory: string) {
        const inside = [...(yield* RcMap.keys(locations))].filter((location) => location.directory === directory)
        yield* Effect.forEach(inside, invalidate, { discard: true })
      })
      const run = Effect.runPromiseWith(yield* Effect.context<never>())
      const unregister = registerDisposer((directory) => run(close(directory)))
      yield* Effect.addFinalizer(() => Effect.sync(unregister))
      return map
    }),
  )
