/*
 * Tests when the services of a location are built, shared, released and tried again. Most tests
 * replace LocationMutation with a recorder that logs each build and release, so the log shows what
 * the map did. The services are asked for through the map as other code does it, and a test clock
 * lets the idle hour pass at once. The last test reads a real repository instead.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Fiber, Layer } from "effect"
import { TestClock } from "effect/testing"
import * as FileSystem from "../file/FileSystem.ts"
import * as LocationMutation from "../file/LocationMutation.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as Location from "../foundation/event/Location.ts"
import { WorkspaceID } from "../foundation/identifier/WorkspaceID.ts"
import { disposeInstance } from "../foundation/instance/instanceRegistry.ts"
import { makeLocationNode } from "../foundation/service/Node.ts"
import * as TestRepository from "../git/testing/TestRepository.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"
import * as ProjectV2 from "../project/ProjectV2.ts"
import { engineServices } from "./testing/engineServices.ts"

/**
 * Keeps the key workspaceID even when it is undefined. So at("/a") is written differently from a
 * plain { directory }, though both mean the same location.
 */
const at = (directory: string, workspaceID?: WorkspaceID): Location.Ref => ({
  directory: AbsolutePath.make(directory),
  workspaceID,
})

/** Stands in for a service of each location, and notes what it is built on. */
const recorder = (fail = () => false) => {
  const log: Array<string> = []
  // A set compares by identity: one entry after several builds means that they all got the same
  // ProjectV2.
  const identities = new Set<ProjectV2.Interface>()
  const layer = Layer.effect(
    LocationMutation.Service,
    Effect.gen(function* () {
      const { directory, workspaceID = "" } = yield* Location.Service
      identities.add(yield* ProjectV2.Service)
      // Dies before anything is logged and before the finalizer is added, so a failed attempt
      // leaves neither a build nor a release line.
      if (fail()) return yield* Effect.die(new Error("no luck"))
      log.push(`build ${directory}${workspaceID}`)
      yield* Effect.addFinalizer(() => Effect.sync(() => log.push(`release ${directory}${workspaceID}`)))
      // A new object for each build, which lets the tests tell by identity whether two requests
      // shared one.
      return LocationMutation.Service.of({ resolve: () => Effect.never })
    }),
  )
  const node = makeLocationNode({ service: LocationMutation.Service, layer, deps: [Location.node, ProjectV2.node] })
  const services = engineServices(
    [LocationServiceMap.node, ProjectV2.node],
    [
      [LocationMutation.node, node],
      // These folders don't exist.
      [FileSystem.node, Layer.mock(FileSystem.Service, {})],
    ],
  )
  return { log, identities, services }
}

/**
 * The location is held only while the service is fetched. When this returns, the location is idle
 * and its hour begins.
 */
const ask = (location: Location.Ref) =>
  Effect.provide(LocationMutation.Service, LocationServiceMap.get(location, LocationMutation.node))

it.effect("each location has services of its own, over those of the process", () => {
  const { log, identities, services } = recorder()
  const workspaceID = WorkspaceID.make("wrk_1")
  return Effect.gen(function* () {
    // Two spellings of one location, asked for side by side, must end in a single build.
    const [one, same] = yield* Effect.all([ask(at("/a")), ask({ directory: AbsolutePath.make("/a") })], {
      concurrency: 2,
    })
    assert.strictEqual(one, same)
    assert.notStrictEqual(yield* ask(at("/a", workspaceID)), one)
    assert.deepStrictEqual(log, ["build /a", "build /awrk_1"])
    // The services of both locations lean on the ProjectV2 of the process, not on copies.
    assert.deepStrictEqual([...identities], [yield* ProjectV2.Service])
  }).pipe(Effect.provide(services))
})

it.effect("services of a location go with its instance, or after an hour without use", () => {
  const { log, services } = recorder()
  return Effect.gen(function* () {
    yield* ask(at("/a"))
    yield* ask(at("/a", WorkspaceID.make("wrk_1")))
    // Names the directory alone, yet the location with a workspace in it must go too.
    yield* Effect.promise(() => disposeInstance("/a"))
    // The order of the two releases isn't fixed, hence sameMembers. The splice empties the log for
    // the second half.
    assert.sameMembers(log.splice(0), ["build /a", "build /awrk_1", "release /a", "release /awrk_1"])
    yield* ask(at("/a"))
    yield* TestClock.adjust("59 minutes")
    // Starts the hour afresh: after 118 minutes in all, only 59 have passed since the last use,
    // and the next minute completes the 60.
    yield* ask(at("/a"))
    yield* TestClock.adjust("59 minutes")
    assert.deepStrictEqual(log, ["build /a"])
    yield* TestClock.adjust("1 minute")
    assert.deepStrictEqual(log, ["build /a", "release /a"])
  }).pipe(Effect.provide(services))
})

it.effect("services that couldn't be built are tried again, and the others stay", () => {
  let attempts = 0
  // Only the first build fails, as attempts is 1 just then.
  const { log, services } = recorder(() => ++attempts === 1)
  return Effect.gen(function* () {
    // An effect and not a value, so each yield asks the map again.
    const other = Effect.provide(Location.Service, LocationServiceMap.get(at("/a"), Location.node))
    const before = yield* other
    assert.isTrue(Exit.isFailure(yield* Effect.exit(ask(at("/a")))))
    yield* ask(at("/a"))
    // The same object as before: the failed build didn't cost the location its other services.
    assert.strictEqual(yield* other, before)
    assert.deepStrictEqual(log, ["build /a"])
  }).pipe(Effect.provide(services))
})

it.effect("services are built when they are named, also for those who come after an interrupted request", () => {
  const { log, services } = recorder()
  return Effect.gen(function* () {
    yield* Effect.provide(Location.Service, LocationServiceMap.get(at("/a"), Location.node))
    // Asking for Location alone builds nothing else.
    assert.deepStrictEqual(log, [])
    // Starts at once, so that the request is under way when it is interrupted.
    const first = yield* Effect.forkChild(ask(at("/a")), { startImmediately: true })
    yield* Fiber.interrupt(first)
    yield* ask(at("/a"))
    // One line for two requests: the interrupt stopped the one who waited, not the build, and the
    // second request used its result.
    assert.deepStrictEqual(log, ["build /a"])
  }).pipe(Effect.provide(services))
})

it.effect("a location knows its project", () =>
  Effect.gen(function* () {
    const { root, git, path } = yield* TestRepository.make({ "sub/a.txt": "a" })
    const location = at(path("sub"))
    const found = yield* Effect.provide(Location.Service, LocationServiceMap.get(location, Location.node))
    // The project lies at the root of the repository, while the location keeps the folder below
    // it.
    const project = { id: git("rev-parse", "HEAD").trim(), directory: root }
    assert.deepStrictEqual<object>(found, { directory: path("sub"), project, vcs: { type: "git" } })
  }).pipe(Effect.provide(engineServices([LocationServiceMap.node]))),
)
