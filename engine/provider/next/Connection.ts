/** By what an integration is connected: something stored, or a variable of the environment. */
import { Schema } from "effect"
import * as Credential from "./Credential.ts"

export const CredentialInfo = Schema.Struct({
  type: Schema.Literal("credential"),
  id: Credential.ID,
  label: Schema.String,
}).annotate({ identifier: "Connection.CredentialInfo" })

export const EnvInfo = Schema.Struct({ type: Schema.Literal("env"), name: Schema.String }).annotate({
  identifier: "Connection.EnvInfo",
})

export const Info = Schema.Union([CredentialInfo, EnvInfo]).annotate({ identifier: "Connection.Info" })
export type Info = typeof Info.Type
