/**
 * A kind of workspace: further places in which sessions of a project can run. The engine brings one, working trees of git;
 * plugins offer others, such as a second engine elsewhere.
 */
import { Schema } from "effect"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { WorkspaceID } from "../foundation/identifier/WorkspaceID.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"

const { Finite, Json, Literal, NullOr, optional, Record, String, Struct, Union } = Schema

/** What an adapter decides about a workspace. */
const place = { type: String, name: String, branch: NullOr(String), directory: NullOr(String) }

export const Info = Struct({
  id: WorkspaceID,
  ...place,
  /** Belongs to the adapter. */
  extra: Json,
  projectID: ProjectID,
  /** In milliseconds since 1970. */
  timeUsed: Finite,
}).annotate({ identifier: "Workspace" })
export type Info = typeof Info.Type

/** Plugins may leave out what their kind of workspace doesn't have. */
export const Configured = Struct({
  ...place,
  branch: optional(NullOr(String)),
  directory: optional(NullOr(String)),
  extra: optional(Json),
})

export const Listed = Struct({ ...Configured.fields, projectID: optional(ProjectID) })
export type Listed = typeof Listed.Type

export const Target = Union([
  Struct({ type: Literal("local"), directory: String }),
  /** Another engine, and what each request to it must carry. */
  Struct({ type: Literal("remote"), url: String, headers: optional(Record(String, String)) }),
])
export type Target = typeof Target.Type
export type RemoteTarget = Extract<Target, { readonly type: "remote" }>

/** Where the call comes from. */
export interface AdapterContext {
  readonly instance: InstanceContext | undefined
  readonly workspaceID: string | undefined
}

type Environment = Readonly<Record<string, string | undefined>>

export interface WorkspaceAdapter {
  readonly name: string
  readonly description: string
  /** Completes a proposed record. Nothing is made yet. */
  readonly configure: (proposed: Info, context: AdapterContext) => Promise<unknown>
  /** Makes the place. An engine that is started there needs the environment. */
  readonly create: (info: Info, env: Environment, from: undefined, context: AdapterContext) => Promise<unknown>
  /** Places that exist already. */
  readonly list?: (context: AdapterContext) => Promise<unknown>
  readonly remove: (info: Info, context: AdapterContext) => Promise<unknown>
  readonly target: (info: Info, context: AdapterContext) => unknown
}
