/** The engine's database: one file and one connection for each process. */
import { isAbsolute, join } from "node:path"
import { Context, Effect, Layer } from "effect"
import type { SqlError } from "effect/sql/SqlError"
import { Flag } from "../environment/Flag.ts"
import * as Global from "../environment/Global.ts"
import { InstallationChannel } from "../environment/InstallationVersion.ts"
import { makeGlobalNode } from "../service/Node.ts"
import * as DatabaseMigration from "./DatabaseMigration.ts"
import * as QueryBuilder from "./QueryBuilder.ts"
import { setAsideDamaged } from "./setAsideDamaged.ts"
import * as SqliteNode from "./SqliteNode.ts"

export interface Interface {
  readonly db: QueryBuilder.QueryBuilder
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/storage/Database") {}

interface Location {
  /** What the environment asks for: ":memory:", an absolute path or one below the data directory. */
  readonly wanted: string | undefined
  readonly data: string
  readonly channel: string
  readonly sharedByChannels: boolean
}

const releaseChannels = ["latest", "beta", "prod"]

/** Builds that aren't released keep a database for each channel, so that they can't damage that of a release. */
export const pathOf = ({ wanted, data, channel, sharedByChannels }: Location): string => {
  if (wanted) return wanted === ":memory:" || isAbsolute(wanted) ? wanted : join(data, wanted)
  if (sharedByChannels || releaseChannels.includes(channel)) return join(data, "tessaret.db")
  return join(data, `tessaret-${channel.replace(/[^a-zA-Z0-9._-]/g, "-")}.db`)
}

export const path = (): string =>
  pathOf({
    wanted: Flag.TESSARET_DB,
    data: Global.Path.data,
    channel: InstallationChannel,
    sharedByChannels: ["1", "true"].includes(process.env["TESSARET_DISABLE_CHANNEL_DB"] ?? ""),
  })

/** A crash of the engine loses no commit, a power cut may lose the last ones: they reach the disk a little later. */
const settings = [
  "PRAGMA journal_mode = WAL",
  "PRAGMA synchronous = NORMAL",
  "PRAGMA cache_size = -64000",
  "PRAGMA foreign_keys = ON",
  "PRAGMA wal_checkpoint(PASSIVE)",
]

const isLocked = ({ reason }: SqlError) => reason._tag === "LockTimeoutError"

const prepare = (db: QueryBuilder.QueryBuilder) =>
  Effect.andThen(
    Effect.forEach(settings, (setting) => db.run(setting)),
    DatabaseMigration.apply(db),
  )

/**
 * Opens the file, which SQLite creates when it is missing or damaged, and brings it to the present schema. Another engine may be
 * doing the same with a large database just now, and has ten minutes for it. Later, a statement waits `lockTimeout`
 * milliseconds for another engine's lock.
 */
export const layerFromPath = (filename: string, lockTimeout = 5000) =>
  Layer.effect(
    Service,
    Effect.gen(function* () {
      const db = QueryBuilder.make(yield* SqliteNode.Client)
      yield* prepare(db).pipe(
        Effect.tapError((error) =>
          isLocked(error) ? Effect.logInfo("waiting for another engine that changes the database") : Effect.void,
        ),
        Effect.retry({ while: isLocked, times: 600_000 / lockTimeout }),
      )
      return Service.of({ db })
    }).pipe(Effect.orDie),
  ).pipe(
    Layer.provide(
      Layer.unwrap(Effect.as(setAsideDamaged(filename), SqliteNode.layer({ filename, timeout: lockTimeout }))),
    ),
  )

export const node = makeGlobalNode({ service: Service, layer: layerFromPath(path()), deps: [] })
