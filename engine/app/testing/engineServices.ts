/**
 * Any of the engine's services for a test, as the application builds them: over a database in memory, directories that go
 * with the test, and no packages or plugins that come from elsewhere.
 *
 *     layer(engineServices([Session.node, Vcs.node]))("sessions", (it) =>
 *       it.effect("…", () =>
 *         Effect.gen(function* () {
 *           const folder = yield* openFolder({ "a.txt": "a" })
 *           const session = yield* folder.inside(Session.use.create())
 */
import { Effect, Layer } from "effect"
import { join } from "node:path"
import * as Database from "../../foundation/database/Database.ts"
import * as Global from "../../foundation/environment/Global.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { temporaryFolder } from "../../git/testing/TestRepository.ts"
import * as Npm from "../../package/Npm.ts"
import * as InternalPlugins from "../../plugin/InternalPlugins.ts"
import { build } from "../AppNodeBuilderV1.ts"

const directoriesIn = (root: string): Global.Directories => {
  const data = join(root, "data")
  const cache = join(root, "cache")
  return {
    home: join(root, "home"),
    data,
    bin: join(cache, "bin"),
    log: join(data, "log"),
    repos: join(data, "repos"),
    cache,
    config: join(root, "config"),
    state: join(root, "state"),
    tmp: join(root, "tmp"),
  }
}

/** Tests ask no registry. */
const noPackages = Layer.succeed(Npm.Service, {
  add: (spec) => Effect.fail(new Npm.NpmInstallFailedError({ add: [spec], dir: "" })),
  install: () => Effect.void,
  which: () => Effect.undefined,
})

/** Further replacements go before those of every test. */
export const engineServices = <const Nodes extends ReadonlyArray<LayerNode.Any>>(
  nodes: Nodes,
  replacements: ReadonlyArray<LayerNode.Replacement> = [],
) =>
  Layer.unwrap(
    Effect.gen(function* () {
      const directories = directoriesIn(yield* temporaryFolder)
      yield* Effect.promise(() => Global.createDirectories(directories))
      return build(LayerNode.group([Database.node, ...nodes]), [
        [Global.node, Global.layerOf(directories)],
        [Database.node, Database.layerFromPath(":memory:")],
        [InternalPlugins.node, InternalPlugins.layerOf(() => [])],
        [Npm.node, noPackages],
        ...replacements,
      ])
    }),
  )
