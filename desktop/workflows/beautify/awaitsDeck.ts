import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"

const beforeReading: ReadonlySet<ProjectStatus> = new Set(["CREATED", "IMPORTING"])

/** Whether the deck isn't read yet. Where that has failed, the same deck or another one can be tried. */
export const awaitsDeck = ({ status, failure }: Pick<ProjectSnapshot, "status" | "failure">): boolean =>
  beforeReading.has(status) || (status === "FAILED" && failure?.failedState === "ANALYZING")
