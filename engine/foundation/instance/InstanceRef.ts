/** Which directory, and which workspace, the running effect works for. */
import { Context } from "effect"

export interface Project {
  readonly id: string
  /** The project's main checkout. */
  readonly worktree: string
  readonly vcs?: "git" | undefined
}

export interface InstanceContext {
  /** The resolved directory that the request named. */
  readonly directory: string
  /** The root of the working tree that holds it, "/" outside any. */
  readonly worktree: string
  readonly project: Project
}

export const InstanceRef = Context.Reference<InstanceContext | undefined>("~tessaret/InstanceRef", {
  defaultValue: () => undefined,
})

export const WorkspaceRef = Context.Reference<string | undefined>("~tessaret/WorkspaceRef", {
  defaultValue: () => undefined,
})
