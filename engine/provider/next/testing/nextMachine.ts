/**
 * A location with the registries of the newer generation, on which nothing of the real machine counts:
 *
 *     const machine = yield* nextMachine({ catalogue })
 *     yield* machine.add(plugin)
 *     const models = yield* machine.catalog.model.available()
 */
import { Context, Effect, Exit, Layer, Scope } from "effect"
import { join } from "node:path"
import * as Policy from "../../../config/Policy.ts"
import * as Auth from "../../../foundation/credential/Auth.ts"
import * as Database from "../../../foundation/database/Database.ts"
import { AbsolutePath } from "../../../foundation/database/storedPath.ts"
import * as Global from "../../../foundation/environment/Global.ts"
import * as DurableEvents from "../../../foundation/event/DurableEvents.ts"
import * as EventV2 from "../../../foundation/event/EventV2.ts"
import * as Location from "../../../foundation/event/Location.ts"
import * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import { ProjectID } from "../../../foundation/identifier/ProjectID.ts"
import * as Renewal from "../../../foundation/login/Renewal.ts"
import * as LayerNode from "../../../foundation/service/LayerNode.ts"
import * as State from "../../../foundation/State.ts"
import * as Npm from "../../../package/Npm.ts"
import * as Catalux from "../../catalog/Catalux.ts"
import type * as ModelV2 from "../../ModelV2.ts"
import * as AISDK from "../AISDK.ts"
import * as CatalogV2 from "../CatalogV2.ts"
import * as Credential from "../Credential.ts"
import * as Integration from "../Integration.ts"
import type { ProviderHost, ProviderPlugin } from "../plugins/ProviderPlugin.ts"

export interface NextMachine {
  readonly catalogue?: () => Catalux.CataluxDocument
  /** Keys that `Auth` keeps. */
  readonly credentials?: Auth.Credentials
  readonly install?: Npm.Interface["add"]
}

const directory = AbsolutePath.make("/project")
const location = { directory, project: { id: ProjectID.make("p"), directory } }

export const nextMachine = Effect.fnUntraced(function* ({
  catalogue = () => ({}),
  credentials = {},
  install = () => Effect.die(new Error("no registry of packages can be reached")),
}: NextMachine = {}) {
  const root = yield* Effect.flatMap(FSUtil.Service, (files) => files.makeTempDirectoryScoped())
  const services = yield* Layer.build(
    LayerNode.compile(
      LayerNode.group([
        Database.node,
        Credential.node,
        EventV2.node,
        Policy.node,
        Integration.node,
        CatalogV2.node,
        AISDK.node,
        Catalux.node,
        Npm.node,
        Renewal.node,
        Location.node,
      ]),
      [
        [Global.node, Global.layerOf({ ...Global.Path, state: join(root, "state"), data: join(root, "data") })],
        [Database.node, Database.layerFromPath(":memory:")],
        [DurableEvents.node, DurableEvents.layerOf()],
        [Location.node, Layer.succeed(Location.Service, location)],
        [Auth.node, Layer.mock(Auth.Service, { all: () => Effect.succeed(credentials) })],
        [Catalux.node, Layer.mock(Catalux.Service, { get: () => Effect.sync(catalogue) })],
        [Npm.node, Layer.mock(Npm.Service, { add: install })],
      ],
    ),
  )
  const get = <Id, A>(service: Context.Key<Id, A>) => Context.getUnsafe(services, service)
  const [catalog, integration, events] = [get(CatalogV2.Service), get(Integration.Service), get(EventV2.Service)]
  const aisdk = get(AISDK.Service)
  const host: ProviderHost = {
    catalog,
    integration,
    aisdk: aisdk.hook,
    events,
  }

  return {
    catalog,
    integration,
    events,
    database: get(Database.Service),
    credentials: get(Credential.Service),
    policy: get(Policy.Service),
    /** The integrations of one more folder. */
    openFolder: Effect.gen(function* () {
      const folder = yield* Scope.make()
      const opened = yield* Layer.buildWithScope(Layer.fresh(Integration.layer), folder)
      return { integration: Context.get(opened, Integration.Service), close: Scope.close(folder, Exit.void) }
    }).pipe(Effect.provideContext(services)),
    /** Runs plugins until `remove`, or until the end of the test. */
    add: Effect.fnUntraced(function* (...plugins: ReadonlyArray<ProviderPlugin<Catalux.Service | Npm.Service>>) {
      const scope = yield* Effect.flatMap(Effect.scope, Scope.fork)
      const start = Effect.forEach(plugins, ({ effect }) => effect(host), { discard: true })
      yield* State.batch(start).pipe(Scope.provide(scope), Effect.provideContext(services))
      return { remove: State.batch(Scope.close(scope, Exit.void)) }
    }),
    /** Has the plugins make a model ready for the model SDK. */
    language: (model: ModelV2.Info, given: Readonly<Record<string, unknown>> = {}) =>
      aisdk.language({
        ...model,
        request: { ...model.request, body: { ...model.request.body, ...(given as object) } },
      }),
  }
})
