import { ascendingIdentifier } from "./identifierSchema.ts"

export const PartID = ascendingIdentifier("part", "PartID")
export type PartID = typeof PartID.Type
