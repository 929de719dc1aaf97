/*
 * Writes the block that tells a model its own ID, its directories, its platform and the date, one
 * fact to a line.
 */
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import type { Model } from "../../provider/ProviderV1.ts"

/** "Wed Dec 30 2026" */
const dateOf = (now: Date) => now.toDateString()

/**
 * Without `now`, the clock is read at each call, so a process that runs past midnight tells the
 * new local date.
 */
export const environmentText = (
  { api, providerID }: Pick<Model, "api" | "providerID">,
  { directory, worktree, project }: InstanceContext,
  now = new Date(),
): string =>
  [
    `You are powered by the model named ${api.id}. The exact model ID is ${providerID}/${api.id}`,
    "Here is some useful information about the environment you are running in:",
    "<env>",
    `  Working directory: ${directory}`,
    `  Workspace root folder: ${worktree}`,
    `  Is directory a git repo: ${project.vcs === "git" ? "yes" : "no"}`,
    `  Platform: ${process.platform}`,
    `  Today's date: ${dateOf(now)}`,
    "</env>",
  ].join("\n")
