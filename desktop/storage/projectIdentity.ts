/*
 * Small checks on ids, paths and events that stores share; only the one for a blank id throws, the
 * others return a boolean.
 */
import type { ProjectEvent, ProjectSnapshot } from "@vantelo/contracts/project"
import { samePath } from "../files/paths.ts"

/** What a store asks of the records that it is to save together. */

export const requireProjectId = (projectId: string): void => {
  if (projectId.trim() === "") throw new Error("Project ID is required")
}

export const isSameProject = (one: ProjectSnapshot, other: ProjectSnapshot) =>
  one.id === other.id && samePath(one.projectPath, other.projectPath)

/**
 * Takes the project first, so that the result can be passed to `every`.
 */
export const isEventOf = (project: ProjectSnapshot) => (event: ProjectEvent) => event.projectId === project.id

export const isEventOfSession = (project: ProjectSnapshot) => (event: ProjectEvent) =>
  event.sessionId === project.sessionId
