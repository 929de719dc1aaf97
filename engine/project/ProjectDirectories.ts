/** The directories on this machine that are known to belong to each project. */
import { Context, Effect, Layer, Schema } from "effect"
import * as Database from "../foundation/database/Database.ts"
import { and, asc, desc, eq, sql } from "../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../foundation/database/QueryBuilder.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import { ProjectDirectoryTable as Table } from "../foundation/database/tables/project.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"

export const ListInput = Schema.Struct({ projectID: ProjectID }).annotate({ identifier: "Project.DirectoriesInput" })
export type ListInput = typeof ListInput.Type

export const Directory = Schema.Struct({
  directory: AbsolutePath,
  /** How the directory was made; absent for one that was merely opened. */
  strategy: optionalOmitted(Schema.String),
})
export type Directory = typeof Directory.Type

export const Directories = Schema.Array(Directory).annotate({ identifier: "Project.Directories" })

export interface Place {
  readonly projectID: ProjectID
  readonly directory: string
}

export interface CreateInput extends Place {
  readonly strategy?: string | undefined
  /** What to do with the strategy of a directory that is known already. By default it stays. */
  readonly behavior?: "ignore" | "replace" | undefined
}

export interface Interface {
  /** True when something changed. Runs inside the transaction, where one is given. */
  readonly create: (input: CreateInput, transaction?: QueryBuilder) => Effect.Effect<boolean>
  readonly remove: (input: Place, transaction?: QueryBuilder) => Effect.Effect<boolean>
  /** The newest first. */
  readonly list: (projectID: ProjectID) => Effect.Effect<ReadonlyArray<Directory>>
  readonly contains: (input: Place) => Effect.Effect<boolean>
  readonly get: (input: Place) => Effect.Effect<Directory | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ProjectDirectories") {}

const columns = { directory: Table.directory, strategy: Table.strategy }

const fromRow = ({
  directory,
  strategy,
}: {
  readonly directory: string
  readonly strategy: string | null
}): Directory => ({
  directory: AbsolutePath.make(directory),
  ...(strategy !== null && { strategy }),
})

const at = ({ projectID, directory }: Place) => and(eq(Table.project_id, projectID), eq(Table.directory, directory))

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const { db } = yield* Database.Service

    const get = Effect.fn("ProjectDirectories.get")(function* (place: Place) {
      const [row] = yield* Effect.orDie(db.select(columns).from(Table).where(at(place)))
      return row && fromRow(row)
    })

    return Service.of({
      create: Effect.fn("ProjectDirectories.create")(function* (input, transaction = db) {
        const { projectID, directory, strategy = null, behavior = "ignore" } = input
        const insert = transaction.insert(Table).values({ project_id: projectID, directory, strategy })
        const written =
          behavior === "ignore"
            ? insert.onConflictDoNothing()
            : insert.onConflictDoUpdate({
                target: [Table.project_id, Table.directory],
                set: { strategy },
                setWhere: sql`${Table.strategy} IS NOT ${strategy}`,
              })
        return (yield* Effect.orDie(written.returning(columns))).length > 0
      }),
      remove: Effect.fn("ProjectDirectories.remove")(function* (place, transaction = db) {
        return (yield* Effect.orDie(transaction.delete(Table).where(at(place)).returning(columns))).length > 0
      }),
      list: Effect.fn("ProjectDirectories.list")(function* (projectID) {
        const rows = db.select(columns).from(Table).where(eq(Table.project_id, projectID))
        return (yield* Effect.orDie(rows.orderBy(desc(Table.time_created), asc(Table.directory)))).map(fromRow)
      }),
      contains: Effect.fn("ProjectDirectories.contains")((place) => Effect.map(get(place), (found) => !!found)),
      get,
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })

export const use = serviceUse(Service)
