import { ascendingIdentifier } from "./identifierSchema.ts"

export const WorkspaceID = ascendingIdentifier("workspace", "WorkspaceV2.ID")
export type WorkspaceID = typeof WorkspaceID.Type
