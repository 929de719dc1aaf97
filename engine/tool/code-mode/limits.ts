/** What a script may take. Every limit of code mode stands here. */

export interface ExecutionLimits {
  /** The time in which the user is asked for permission doesn't count. */
  readonly timeoutMs: number
  readonly maxToolCalls: number
  /** Of the result and the log together. What is longer than the model should read is saved as a file, up to this. */
  readonly maxOutputBytes: number
}

export const defaultLimits: ExecutionLimits = {
  timeoutMs: 120_000,
  maxToolCalls: 1000,
  maxOutputBytes: 1024 * 1024,
}

/** How many tool calls of a script run at once. The others wait for their turn. */
export const TOOL_CALL_CONCURRENCY = 8

/** Of the memory for what the script holds, in megabytes. */
export const MEMORY = 512

/** For functions that call themselves, in kilobytes. Systems give a program 8 MB, but Windows less than this. */
export const STACK = process.platform === "win32" ? 900 : 3500

/** Of the arguments of all calls that run at once: the engine has to read and keep them. */
export const MAX_INPUT_BYTES = 10 * 1024 * 1024

/** How much of a call's input is shown while the script runs, in letters. */
export const MAX_SHOWN_INPUT = 2000

/** The same for all calls together. What is shown is stored again and again. */
export const MAX_SHOWN_INPUTS = 50_000

/** Of the files that tools hand over while a script runs, as texts. */
export const MAX_ATTACHED_BYTES = 20 * 1024 * 1024

/** Of what the engine is told about a failure: a script may throw whatever it holds. */
export const MAX_MESSAGE_BYTES = 10_000

/** Of arrays and objects in one another, where they leave or enter a script. */
export const MAX_VALUE_DEPTH = 100

/** Of what the console shows. */
export const MAX_CONSOLE_DEPTH = 8
