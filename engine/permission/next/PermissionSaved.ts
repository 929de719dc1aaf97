/** What the user allowed for good in a project. */
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as Identifier from "../../foundation/identifier/Identifier.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"

const { String } = Schema

const schema = String.pipe(Schema.brand("PermissionSaved.ID"))

export const ID = Object.assign(schema, { create: () => schema.make(Identifier.ascending("permission")) })
export type ID = typeof schema.Type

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
