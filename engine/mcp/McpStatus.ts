/** How it stands with a server in one directory. */
import { Schema } from "effect"

const { Literal, String, Struct } = Schema

const Connected = Struct({ status: Literal("connected") }).annotate({ identifier: "MCPStatusConnected" })

/** Switched off, by the configuration or by somebody. */
const Disabled = Struct({ status: Literal("disabled") }).annotate({ identifier: "MCPStatusDisabled" })

const Failed = Struct({ status: Literal("failed"), error: String }).annotate({ identifier: "MCPStatusFailed" })

/** Somebody has to log in. */
const NeedsAuth = Struct({ status: Literal("needs_auth") }).annotate({ identifier: "MCPStatusNeedsAuth" })

/** The login server knows only clients that were registered beforehand. */
const NeedsClientRegistration = Struct({ status: Literal("needs_client_registration"), error: String }).annotate({
  identifier: "MCPStatusNeedsClientRegistration",
})

export const MCPStatus = Schema.Union([Connected, Disabled, Failed, NeedsAuth, NeedsClientRegistration]).annotate({
  identifier: "MCPStatus",
})
export type MCPStatus = typeof MCPStatus.Type

export const failed = (error: string): MCPStatus => ({ status: "failed", error })
