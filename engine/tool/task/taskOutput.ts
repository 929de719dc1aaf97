/** What a model reads of a task that it gave to another agent. */
import type { SessionID } from "../../foundation/identifier/SessionID.ts"

const INDEPENDENT =
  "DO NOT sleep, poll for progress, ask the task for status, or duplicate this task's work — avoid working with the same files or topics it is using."

export const BACKGROUND_STARTED = [
  "The task is working in the background. You will be notified automatically when it finishes.",
  INDEPENDENT,
  "Work on non-overlapping tasks, or briefly tell the user what you launched and end your response.",
].join("\n")

export const BACKGROUND_UPDATED = [
  "Additional context sent to the running background task.",
  "The task is still working in the background. You will be notified automatically when it finishes.",
  INDEPENDENT,
  "Work on non-overlapping tasks, or briefly tell the user what you sent and end your response.",
].join("\n")

interface Outcome {
  /** Where the task is worked on. */
  readonly sessionID: SessionID
  readonly state: "running" | "completed" | "error"
  readonly summary?: string
  readonly text: string
}

export const renderOutput = ({ sessionID, state, summary, text }: Outcome): string => {
  const frame = state === "error" ? "task_error" : "task_result"
  return [
    `<task id="${sessionID}" state="${state}">`,
    ...(summary === undefined ? [] : [`<summary>${summary}</summary>`]),
    `<${frame}>`,
    text,
    `</${frame}>`,
    "</task>",
  ].join("\n")
}
