import { type CreateProjectInput, createProjectInputSchema, type ProjectSnapshot } from "@vantelo/contracts/project"

/** The record of a project that has just been made. */
export const newProject = (input: CreateProjectInput, time: string): ProjectSnapshot => ({
  schemaVersion: 1,
  ...createProjectInputSchema.parse(input),
  status: "CREATED",
  statusRevision: 0,
  pageCount: 0,
  createdAt: time,
  updatedAt: time,
})
