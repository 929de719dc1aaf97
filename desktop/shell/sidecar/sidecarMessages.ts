import type { SerializedError } from "./SerializedError.ts"

/** What the engine's process is told to do. */
export type SidecarCommand = StartCommand | { readonly type: "stop" }

export interface StartCommand {
  readonly type: "start"
  readonly hostname: string
  readonly port: number
  readonly password: string
  readonly userDataPath: string
}

/** What it answers. After an `error` or `stopped` it ends. */
export type SidecarReport =
  | { readonly type: "ready" }
  | { readonly type: "error"; readonly error: SerializedError }
  | { readonly type: "stopped" }

/** The command in a message, or undefined if there is none. */
export const parseCommand = (message: unknown): SidecarCommand | undefined => {
  if (typeof message !== "object" || message === null) return undefined
  const { type, hostname, port, password, userDataPath } = message as Readonly<Record<string, unknown>>
  if (type === "stop") return { type }
  const isStart =
    type === "start" &&
    typeof hostname === "string" &&
    typeof port === "number" &&
    typeof password === "string" &&
    typeof userDataPath === "string"
  return isStart ? { type, hostname, port, password, userDataPath } : undefined
}
