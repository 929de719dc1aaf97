/** Why a run ended: "exit" by itself, otherwise because it passed the bound named here. */
export type Termination = "exit" | "timeout" | "output-limit" | "cancelled"

export interface EndedProcess {
  /** Null when a signal ended the process or it never started. */
  readonly exitCode: number | null
  readonly signal: NodeJS.Signals | null
  readonly stdout: string
  readonly stderr: string
  readonly termination: Termination
}

export const cancelledBeforeStart: EndedProcess = {
  exitCode: null,
  signal: null,
  stdout: "",
  stderr: "",
  termination: "cancelled",
}

export const hasSucceeded = ({ termination, exitCode }: EndedProcess) => termination === "exit" && exitCode === 0

/** Why a run was no success, for the end of an error message. */
export const complaintOf = ({ stderr, termination }: EndedProcess) => stderr.trim() || termination
