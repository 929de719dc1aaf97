/** What the engine and the process of a script tell each other. Each message is a line of JSON. */
import type { ExecutionLimits } from "./limits.ts"

export type DiagnosticKind =
  | "ParseError"
  | "UnsupportedSyntax"
  | "UnknownTool"
  | "InvalidToolInput"
  | "InvalidToolOutput"
  | "InvalidDataValue"
  | "ToolCallLimitExceeded"
  | "TimeoutExceeded"
  | "ToolFailure"
  | "ExecutionFailure"

/** Why a script failed, in words that help a model to correct it. */
export interface Diagnostic {
  readonly kind: DiagnosticKind
  readonly message: string
  /** As editors count: both from 1. */
  readonly location?: { readonly line: number; readonly column: number }
  readonly suggestions?: ReadonlyArray<string>
}

export type JsonSchema = Readonly<Record<string, unknown>>

export interface ToolSignature {
  readonly path: readonly [namespace: string, tool: string]
  readonly input: JsonSchema
  readonly output?: JsonSchema | undefined
}

/** The first message. */
export interface Start {
  readonly code: string
  readonly tools: ReadonlyArray<ToolSignature>
  readonly limits: ExecutionLimits
}

export interface ToolFailure {
  readonly kind: DiagnosticKind
  readonly message: string
}

export type ToEngine =
  /** The process is ready, and the time of the script begins. */
  | { readonly type: "begun" }
  | {
      readonly type: "call"
      readonly index: number
      readonly path: ToolSignature["path"]
      readonly input: unknown
      /** Of an input that is too long to be shown, as JSON. */
      readonly beginning?: string
    }
  /** The tool's answer isn't what its schema promises. */
  | { readonly type: "refused"; readonly index: number }
  | { readonly type: "cancel"; readonly index: number }
  /** The script can't go on before it hears more than so many messages. */
  | { readonly type: "waiting"; readonly heard: number }
  /** Is sent back, after everything that was answered before. */
  | { readonly type: "ping" }
  | { readonly type: "log"; readonly line: string }
  /** So many lines were written; later ones than were told don't fit into the output. */
  | { readonly type: "lines"; readonly count: number }
  /** `bytes` is what it takes of the output. */
  | { readonly type: "value"; readonly value: unknown; readonly bytes: number; readonly isCut: boolean }
  | { readonly type: "error"; readonly error: Diagnostic }

export type ToScript =
  | { readonly type: "answer"; readonly index: number; readonly value: unknown }
  | { readonly type: "failure"; readonly index: number; readonly failure: ToolFailure }
  | { readonly type: "cancelled"; readonly index: number }
  | { readonly type: "ping" }
