import { ascendingIdentifier } from "./identifierSchema.ts"

/** Names the file that holds what a tool wrote beyond the limit. */
export const ToolID = ascendingIdentifier("tool", "ToolID")
export type ToolID = typeof ToolID.Type
