import { operation } from "./Operation.ts"

export interface PermissionRule {
  readonly permission: string
  readonly pattern: string
  readonly action: "allow" | "deny" | "ask"
}

export interface Session {
  readonly id: string
  readonly directory: string
  readonly title: string
  readonly metadata?: Readonly<Record<string, unknown>>
}

export interface CreateSession {
  readonly parentID?: string
  readonly title?: string
  readonly metadata?: Readonly<Record<string, unknown>>
  readonly permission?: readonly PermissionRule[]
  readonly model?: { readonly providerID: string; readonly id: string }
}

export interface Prompt {
  readonly sessionID: string
  readonly messageID?: string
  readonly model?: { readonly providerID: string; readonly modelID: string }
  readonly agent?: string
  readonly system?: string
  readonly variant?: string
  /** Which tools the model may call in this turn. */
  readonly tools?: Readonly<Record<string, boolean>>
  readonly toolChoice?: "required"
  readonly parts: readonly ({ readonly type: string } & Readonly<Record<string, unknown>>)[]
}

export type SessionStatus =
  | { readonly type: "idle" }
  | { readonly type: "busy" }
  | { readonly type: "retry"; readonly attempt: number; readonly message: string; readonly next: number }

interface OneSession {
  readonly sessionID: string
}

/** The server's endpoints by group and name. */
export const operations = {
  global: {
    health: operation<object, { readonly healthy: boolean; readonly version: string }>("GET", "/global/health"),
  },
  session: {
    create: operation<CreateSession, Session>("POST", "/session"),
    get: operation<OneSession, Session>("GET", "/session/{sessionID}"),
    status: operation<object, Readonly<Record<string, SessionStatus>>>("GET", "/session/status"),
    promptAsync: operation<Prompt, object>("POST", "/session/{sessionID}/prompt_async"),
    abort: operation<OneSession, boolean>("POST", "/session/{sessionID}/abort"),
  },
  tool: {
    ids: operation<object, readonly string[]>("GET", "/experimental/tool/ids"),
  },
} as const

/** Answers with events for as long as it is followed. */
export const eventOperation = operation<object, unknown>("GET", "/event")
