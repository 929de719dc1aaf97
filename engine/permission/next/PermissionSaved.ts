/** What the user allowed for good in a project. */
import { Context, Effect, Layer, Schema } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import { asc, eq } from "../../foundation/database/drizzle.ts"
import { PermissionTable } from "../../foundation/database/tables/project.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as Identifier from "../../foundation/identifier/Identifier.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"

/**
 * Shadows the global `String` in this module, so `String` below is a schema and can't be called to
 * convert a value.
 */
const { String } = Schema

/**
 * The brand exists for the type checker alone; at run time any string passes.
 */
const schema = String.pipe(Schema.brand("PermissionSaved.ID"))

export const ID = Object.assign(schema, { create: () => schema.make(Identifier.ascending("permission")) })
export type ID = typeof schema.Type

/**
 * One row holds one resource, so an answer that covers several resources is stored as several
 * entries, each removable by its own id.
 */
export const Info = Schema.Struct({
  id: ID,
  projectID: ProjectID,
  action: String,
  resource: String,
}).annotate({ identifier: "PermissionSaved.Info" })
export type Info = typeof Info.Type

export const ListInput = Schema.Struct({ projectID: optionalOmitted(ProjectID) }).annotate({
  identifier: "PermissionSaved.ListInput",
})
export type ListInput = typeof ListInput.Type

export const AddInput = Schema.Struct({
  projectID: ProjectID,
  action: String,
  resources: Schema.Array(String),
}).annotate({ identifier: "PermissionSaved.AddInput" })
export type AddInput = typeof AddInput.Type

/**
 * No method has an error in its type: a failing database query becomes a defect, which callers
 * can't handle as an expected error.
 */
export interface Interface {
  /** Of all projects, unless one is named. */
  readonly list: (input?: ListInput) => Effect.Effect<ReadonlyArray<Info>>
  readonly add: (input: AddInput) => Effect.Effect<void>
  /**
   * An id that no row has deletes nothing and still succeeds.
   */
  readonly remove: (id: ID) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/PermissionSaved") {}

/**
 * The database is taken once, when the layer is built, and all three methods share it. They keep
 * no copy of the rows, so each `list` reads the current state.
 */
export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    return Service.of({
      list: Effect.fn("PermissionSaved.list")(function* ({ projectID } = {}) {
        // Without a project the condition is undefined, which drizzle treats as no filter. Sorting
        // by id keeps the result in a stable order.
        const rows = yield* db
          .select()
          .from(PermissionTable)
          .where(projectID && eq(PermissionTable.project_id, projectID))
          .orderBy(asc(PermissionTable.id))
        return rows.map(({ id, project_id, action, resource }) =>
          Info.make({ id: ID.make(id), projectID: ProjectID.make(project_id), action, resource }),
        )
      }, Effect.orDie),
      add: Effect.fn("PermissionSaved.add")(function* ({ projectID, action, resources }) {
        // Resources `["a", "b"]` give two rows with the same project and action but separate ids.
        const rows = resources.map((resource) => ({ id: ID.create(), project_id: projectID, action, resource }))
        // Drizzle throws on an empty list of values, hence the check. As each row has a new id, a
        // repeated permission conflicts only where a constraint covers other columns; then the
        // earlier row and its id stay, and no error arises.
        if (rows.length > 0) yield* db.insert(PermissionTable).values(rows).onConflictDoNothing()
      }, Effect.orDie),
      remove: Effect.fn("PermissionSaved.remove")((id) =>
        Effect.asVoid(Effect.orDie(db.delete(PermissionTable).where(eq(PermissionTable.id, id)))),
      ),
    })
  }),
)

/**
 * The layer needs `Database.Service`, so its node has to be among the dependencies.
 */
export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })

export const use = serviceUse(Service)
