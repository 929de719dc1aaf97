import { Schema } from "effect"

const schema = Schema.String.pipe(Schema.brand("Project.ID"))

export const ProjectID = Object.assign(schema, {
  /** The project of every directory that lies in no repository. */
  global: schema.make("global"),
})
export type ProjectID = typeof schema.Type
