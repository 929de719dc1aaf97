import type { Diagnostic } from "./messages.ts"

interface Details {
  /** Absent without any line. */
  readonly logs?: ReadonlyArray<string>
  /** Some of the output was too long. */
  readonly truncated?: true
  readonly toolCalls: ReadonlyArray<{ readonly name: string }>
}

export interface Success extends Details {
  readonly ok: true
  readonly value: unknown
}

export interface Failure extends Details {
  readonly ok: false
  readonly error: Diagnostic
}

/** How a script ended. */
export type Result = Success | Failure
