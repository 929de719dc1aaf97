import { createIdentifierBody } from "./createIdentifierBody.ts"

declare const brand: unique symbol

/** A text of one kind, which the compiler doesn't take for another. */
type Branded<Name extends string> = string & { readonly [brand]: Name }

export type WorkspaceID = Branded<"WorkspaceV2.ID">
export type ProjectID = Branded<"Project.ID">
export type AbsolutePath = Branded<"AbsolutePath">

const body = createIdentifierBody()

export const WorkspaceID = {
  create: () => `wrk_${body()}` as WorkspaceID,
  ascending: (id?: string): WorkspaceID => {
    if (!id) return WorkspaceID.create()
    if (!id.startsWith("wrk")) throw new Error(`ID ${id} does not start with wrk`)
    return id as WorkspaceID
  },
}

export const ProjectID = { global: "global" as ProjectID }

/** Where a session works, as the engine records it. */
export declare namespace Location {
  interface Ref {
    readonly directory: AbsolutePath
    readonly workspaceID?: WorkspaceID
  }
  interface Info extends Ref {
    readonly project: { readonly id: ProjectID; readonly directory: AbsolutePath }
  }
}
