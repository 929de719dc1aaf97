/** Documents that lie in files beside the database: the differences of sessions, and what earlier builds stored. */
import { Context, Effect, Layer, RcMap, TxReentrantLock } from "effect"
import type { PlatformError } from "effect/PlatformError"
import * as Global from "../../foundation/environment/Global.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as Git from "../../git/Git.ts"
import { NotFoundError } from "../NotFoundError.ts"
import { fileOf, type Key, keysBelow, writeDocument } from "./StorageFolder.ts"
import { folderOf, migrate } from "./storageMigrations.ts"

export { NotFoundError } from "../NotFoundError.ts"
export type { Key } from "./StorageFolder.ts"

type Failure = PlatformError | FSUtil.FileSystemError

/** A key that leads outside the storage folder is a defect. */
export interface Interface {
  readonly read: <A = unknown>(key: Key) => Effect.Effect<A, NotFoundError | Failure>
  readonly write: (key: Key, document: unknown) => Effect.Effect<void, Failure>
  /** Changes the document in place: what `change` returns doesn't count. */
  readonly update: <A = unknown>(key: Key, change: (document: A) => void) => Effect.Effect<A, NotFoundError | Failure>
  /** Nothing happens to a document that doesn't exist. */
  readonly remove: (key: Key) => Effect.Effect<void, Failure>
  /** The keys that begin with the prefix. */
  readonly list: (prefix: Key) => Effect.Effect<ReadonlyArray<Key>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Storage") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const files = yield* FSUtil.Service
    const folder = folderOf(yield* Global.Service)
    const provided = yield* Effect.context<FSUtil.Service | Git.Service | Global.Service>()
    const locks = yield* RcMap.make<string, TxReentrantLock.TxReentrantLock, never, never>({
      lookup: () => TxReentrantLock.make(),
    })

    /** Goes to its end once begun, for everybody waits for the same result. */
    const ready = yield* migrate.pipe(Effect.provide(provided), Effect.uninterruptible, Effect.cached)

    /** Readers of one document share it, writers have it for themselves. */
    const locked =
      (lock: typeof TxReentrantLock.withReadLock | typeof TxReentrantLock.withWriteLock) =>
      <A, E>(key: Key, work: (file: string) => Effect.Effect<A, E, FSUtil.Service>): Effect.Effect<A, E> =>
        Effect.gen(function* () {
          yield* ready
          const file = yield* fileOf(folder, key)
          return yield* lock(yield* RcMap.get(locks, file), work(file))
        }).pipe(Effect.scoped, Effect.provideService(FSUtil.Service, files))
    const reading = locked(TxReentrantLock.withReadLock)
    const writing = locked(TxReentrantLock.withWriteLock)

    const readDocument = (file: string) =>
      Effect.catchIf(
        files.readJson(file),
        (error) => error._tag === "PlatformError" && error.reason._tag === "NotFound",
        () => Effect.fail(new NotFoundError({ message: `Resource not found: ${file}` })),
      )

    return Service.of({
      read: (key) => reading(key, readDocument) as Effect.Effect<any, NotFoundError | Failure>,
      write: (key, document) => writing(key, (file) => writeDocument(file, document)),
      update: (key, change) =>
        writing(key, (file) =>
          readDocument(file).pipe(
            Effect.tap((document) => Effect.sync(() => change(document as never))),
            Effect.tap((document) => writeDocument(file, document)),
          ),
        ) as Effect.Effect<any, NotFoundError | Failure>,
      remove: Effect.fn("Storage.remove")((key) => writing(key, (file) => files.remove(file, { force: true }))),
      list: Effect.fn("Storage.list")((prefix) =>
        Effect.andThen(ready, Effect.provideService(keysBelow(folder, prefix), FSUtil.Service, files)),
      ),
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [FSUtil.node, Git.node, Global.node] })

export const use = serviceUse(Service)
