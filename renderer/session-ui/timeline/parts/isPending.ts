import type { ToolState } from "@vantelo/engine/client/operations"

export type ToolStatus = ToolState["status"]

/** A call is pending until its tool has answered. */
export const isPending = (status: ToolStatus | undefined): boolean => status === "pending" || status === "running"
