/*
 * Exercises the store of open directories on real temporary folders, with a bootstrap that each
 * test chooses. withStore provides the services and collects the disposals announced on the global
 * bus. The tests count bootstrap runs to learn how often a directory was opened, and compare
 * instances by identity to learn which one they were given.
 */
import { assert, describe, it } from "@effect/vitest"
import { Cause, Deferred, Effect, Exit, Fiber, Layer, type Scope } from "effect"
import { mkdirSync, rmSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { engineServices } from "../app/testing/engineServices.ts"
import { GlobalBus, type GlobalEvent } from "../foundation/event/GlobalBus.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import { registerDisposer } from "../foundation/instance/instanceRegistry.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as TestRepository from "../git/testing/TestRepository.ts"
import * as InstanceBootstrap from "./InstanceBootstrap.ts"
import * as InstanceStore from "./InstanceStore.ts"
import type * as Project from "./Project.ts"

/**
 * These look the store up in the context when they run, so they reach whichever store withStore
 * provides.
 */
const { load, reload, dispose, disposeDirectory, disposeAll } = InstanceStore.use

/** A store whose bootstrap is `run`, with folders to open, and the disposals that it announces. */
const withStore = <A, E>(
  run: (directory: string) => Effect.Effect<void>,
  test: (surroundings: {
    readonly folder: string
    /**
     * The live list: it grows while the test runs, and once more when the store closes.
     */
    readonly disposed: ReadonlyArray<string | undefined>
  }) => Effect.Effect<A, E, InstanceStore.Service | Scope.Scope>,
) =>
  Effect.gen(function* () {
    const folder = yield* TestRepository.temporaryFolder
    const disposed: Array<string | undefined> = []
    const listen = ({ directory, project, payload }: GlobalEvent) => {
      // Other directories' events on the shared bus are left out. What remains is the path below
      // the folder and the project: "/a global" for its subfolder a, " global" with a leading
      // space for the folder itself.
      if (payload.type === "server.instance.disposed" && directory?.startsWith(folder))
        disposed.push(`${directory.slice(folder.length)} ${project}`)
    }
    yield* Effect.acquireRelease(
      Effect.sync(() => GlobalBus.on("event", listen)),
      () => Effect.sync(() => GlobalBus.off("event", listen)),
    )
    const bootstrap = Layer.succeed(InstanceBootstrap.Service, {
      run: () => Effect.flatMap(InstanceState.directory, run),
    })
    const services = engineServices([InstanceStore.node], [[InstanceStore.bootstrapNode, bootstrap]])
    // The services close when the test's effect ends, while the listener is still there, so
    // disposals caused by closing the store are recorded too.
    return yield* Effect.provide(test({ folder, disposed }), services)
  })

const counting = () => {
  const opened: Array<string> = []
  return { opened, run: (directory: string) => Effect.sync(() => void opened.push(directory)) }
}

describe("an instance", () => {
  it.effect("is opened once, however many ask for it and by whatever path", () => {
    const { opened, run } = counting()
    return withStore(run, ({ folder }) =>
      Effect.gen(function* () {
        symlinkSync(folder, join(folder, "link"))
        // Twenty requests in three spellings: seven plain, seven through the link and six with a
        // trailing dot. All have to arrive at one address, or the bootstrap would run more than
        // once.
        const paths = Array.from(
          { length: 20 },
          (_, place) => [folder, join(folder, "link"), `${folder}/./`][place % 3]!,
        )
        const instances = yield* Effect.forEach(paths, (directory) => load({ directory }), { concurrency: 20 })
        assert.deepStrictEqual([opened, new Set(instances).size], [[folder], 1])
        assert.deepInclude<object>(instances[0]!, { directory: folder, worktree: "/" })
        const seen = yield* (yield* InstanceStore.Service).provide({ directory: folder }, InstanceRef)
        assert.strictEqual(seen, instances[0])
      }),
    )
  })

  it.effect("is opened anew once its directory is there again", () => {
    const { opened, run } = counting()
    return withStore(run, ({ folder }) =>
      Effect.gen(function* () {
        // Not created yet, so the store opens it but remembers that it was gone. While it stays
        // missing, a second load gets the same instance.
        const directory = join(folder, "disk")
        yield* load({ directory })
        yield* load({ directory })
        assert.lengthOf(opened, 1)
        mkdirSync(directory)
        // The first of the two finds the directory back, clears the mark and opens it anew in one
        // step; the second then finds that opening. Hence two bootstrap runs in all, not three.
        const both = yield* Effect.forEach([1, 2], () => load({ directory }), { concurrency: 2 })
        assert.deepStrictEqual([opened.length, new Set(both).size], [2, 1])

        const other = { directory: join(folder, "other disk") }
        yield* load(other)
        mkdirSync(other.directory)
        // A reload clears the mark as well. Otherwise the load after it would open the directory
        // once more and return a different instance.
        const reloaded = yield* InstanceStore.use.reload(other)
        assert.strictEqual(yield* load(other), reloaded)
      }),
    )
  })

  it.effect("goes on opening when the one who asked is gone", () =>
    Effect.gen(function* () {
      const gate = yield* Deferred.make<void>()
      yield* withStore(
        () => Deferred.await(gate),
        ({ folder }) =>
          Effect.gen(function* () {
            const impatient = yield* Effect.forkChild(load({ directory: folder }), { startImmediately: true })
            // This ends only the waiting. The opening was forked into the store's scope and is
            // still held at the gate, where the next caller can join it.
            yield* Fiber.interrupt(impatient)
            const patient = yield* Effect.forkChild(load({ directory: folder }), { startImmediately: true })
            yield* Deferred.succeed(gate, undefined)
            assert.strictEqual((yield* Fiber.join(patient)).directory, folder)
          }),
      )
    }),
  )

  it.effect("that can't be opened fails for all who wait, and the next one tries again", () => {
    const error = new Error("the configuration is broken")
    let attempts = 0
    return withStore(
      () => (++attempts === 1 ? Effect.die(error) : Effect.void),
      ({ folder, disposed }) =>
        Effect.gen(function* () {
          const released: Array<string> = []
          const unregister = registerDisposer(async (directory) => void released.push(directory))
          // Both wait for the same opening, so the one failed attempt reaches both with the same
          // error.
          const both = yield* Effect.forEach([folder, folder], (directory) => Effect.exit(load({ directory })), {
            concurrency: 2,
          })
          unregister()
          assert.deepStrictEqual(
            both.map((exit) => Exit.isFailure(exit) && Cause.squash(exit.cause)),
            [error, error],
          )
          // A failed opening lets the services drop what they kept for the directory, once.
          // Nothing is announced, since no instance came into being.
          assert.deepStrictEqual([released, disposed], [[folder], []])
          // The failed opening was forgotten, so this load runs the bootstrap a second time.
          yield* load({ directory: folder })
          assert.strictEqual(attempts, 2)
        }),
    )
  })

  it.effect("follows its repository into another project", () =>
    withStore(
      () => Effect.void,
      () =>
        Effect.gen(function* () {
          const { root, path, git } = yield* TestRepository.make({ "sub/a.txt": "a" })
          const instance = yield* load({ directory: root })
          const former = instance.project.id
          git("remote", "add", "origin", "https://example.com/team/followed")
          // With the remote added, the repository yields another project id. Opening a
          // subdirectory notices this and also updates the instance that is already open for the
          // root.
          const { project } = yield* load({ directory: path("sub") })
          assert.notStrictEqual(project.id, former)
          // The object obtained before the change is altered in place, so whoever holds it sees
          // the new project.
          assert.strictEqual(instance.project.id, project.id)
        }),
    ),
  )

  it.effect("takes a given project as it is", () => {
    const project = { id: "p" } as Project.Info
    return withStore(
      () => Effect.void,
      ({ folder }) =>
        Effect.gen(function* () {
          // With both worktree and project given, no repository is looked up, so neither a made-up
          // path nor a project with only an id matters.
          const instance = yield* load({ directory: folder, worktree: "/given", project })
          assert.deepStrictEqual(instance, { directory: folder, worktree: "/given", project })
        }),
    )
  })
})

describe("disposal", () => {
  it.effect("reaches the instance that was meant", () => {
    const { opened, run } = counting()
    return withStore(run, ({ folder, disposed }) =>
      Effect.gen(function* () {
        // Nothing is open here: the services are told to let go, but no disposal is announced. The
        // reload after it has no predecessor to close either.
        yield* disposeDirectory(folder)
        const old = yield* reload({ directory: folder })
        assert.deepStrictEqual(disposed, [])
        // Without a worktree the given project isn't used for the new instance, but its id is what
        // the disposal of the previous one is announced with.
        const current = yield* reload({ directory: folder, project: { id: "told" } as Project.Info })
        // The directory now belongs to a newer instance, so disposing the old one changes nothing.
        yield* dispose(old)
        assert.deepStrictEqual(disposed, [" told"])
        assert.strictEqual(yield* load({ directory: folder }), current)
        yield* dispose(current)
        // The first call closes and forgets the instance. The second finds nothing open under that
        // directory and disposes the given context directly, which announces it again.
        yield* dispose(current)
        assert.deepStrictEqual([disposed, opened.length], [[" told", " global", " global"], 2])
      }),
    )
  })

  it.effect("finds a directory that is gone", () =>
    withStore(
      () => Effect.void,
      ({ folder, disposed }) =>
        Effect.gen(function* () {
          mkdirSync(join(folder, "a/b"), { recursive: true })
          symlinkSync(join(folder, "a"), join(folder, "link"))
          yield* load({ directory: join(folder, "link/b") })
          rmSync(join(folder, "a/b"), { recursive: true })
          // The link is still there but its target's subfolder isn't. The path must nevertheless
          // lead to the address that load stored, /a/b, or the instance would stay open.
          yield* disposeDirectory(join(folder, "link/b"))
          assert.deepStrictEqual(disposed, ["/a/b global"])
        }),
    ),
  )

  it.effect("of all comes once to each, and when the store closes", () =>
    Effect.gen(function* () {
      const seen = yield* withStore(
        () => Effect.void,
        ({ folder, disposed }) =>
          Effect.gen(function* () {
            const open = Effect.forEach(["/a", "/b"], (name) => load({ directory: folder + name }))
            const [one] = yield* open
            const close = [disposeAll(), disposeAll(), dispose(one!), disposeDirectory(folder + "/a")]
            // The second disposeAll joins the first, and the single disposals wait for a closing
            // already under way, so four calls announce two directories once each.
            yield* Effect.all(close, { concurrency: "unbounded" })
            assert.deepStrictEqual(disposed, ["/a global", "/b global"])
            // Left open on purpose: closing the store adds two more disposals to the first two,
            // which makes the four counted below.
            yield* open
            return disposed
          }),
      )
      assert.lengthOf(seen, 4)
    }),
  )
})
