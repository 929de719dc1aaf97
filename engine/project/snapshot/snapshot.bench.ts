import { Effect, Layer, Logger, ManagedRuntime } from "effect"
import { appendFileSync } from "node:fs"
import { join } from "node:path"
import { type Benchmark, medianTime } from "../../../bench/Benchmark.ts"
import * as Config from "../../config/Config.ts"
import * as Global from "../../foundation/environment/Global.ts"
import { InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as TestRepository from "../../git/testing/TestRepository.ts"
import * as Snapshot from "./Snapshot.ts"

const names = Array.from({ length: 20_000 }, (_, place) => `folder-${place % 200}/file-${place}.txt`)
const contents = Object.fromEntries(names.map((name) => [name, `${name}\n`.repeat(20)]))

interface Opened extends TestRepository.TestRepository {
  readonly track: () => Promise<unknown>
}

/** A project of 20,000 files, and the service that takes snapshots of it. */
const withProject = <A>(work: (project: Opened) => Promise<A>): Promise<A> =>
  Effect.gen(function* () {
    const repository = yield* TestRepository.make(contents)
    const worktree = repository.root
    const directories = { ...Global.Path, data: join(worktree, "../data") }
    const runtime = ManagedRuntime.make(
      LayerNode.compile(Snapshot.node, [
        [Global.node, Global.layerOf(directories)],
        [Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed({ share: "disabled" }) })],
      ]).pipe(Layer.merge(Logger.layer([]))),
    )
    const instance = { directory: worktree, worktree, project: { id: "p", worktree, vcs: "git" as const } }
    const track = Effect.provideService(Snapshot.use.track(), InstanceRef, instance)
    return yield* Effect.promise(() => work({ ...repository, track: () => runtime.runPromise(track) })).pipe(
      Effect.ensuring(runtime.disposeEffect),
    )
  }).pipe(Effect.scoped, Effect.runPromise)

export const benchmarks: ReadonlyArray<Benchmark> = [
  {
    name: "a snapshot of 20,000 changed files",
    yardstick: "adding and committing the same files",
    limit: 3,
    measure: () =>
      withProject(async ({ path, git, track }) => {
        for (const name of names) appendFileSync(path(name), "changed\n")
        return {
          cost: await medianTime(1, track),
          yardstick: await medianTime(1, () => {
            git("add", "--all")
            git("commit", "--quiet", "--message", "Changed")
          }),
        }
      }),
  },
  {
    name: "the next snapshot of 20,000 files, one of them changed",
    yardstick: "adding and committing that file",
    limit: 6,
    measure: () =>
      withProject(async ({ path, git, track }) => {
        const change = () => appendFileSync(path(names[0]!), "changed\n")
        await track()
        return {
          cost: await medianTime(5, () => {
            change()
            return track()
          }),
          yardstick: await medianTime(5, () => {
            change()
            git("add", "--all")
            git("commit", "--quiet", "--message", "Changed")
          }),
        }
      }),
  },
]
