import type { ModelMessage, ToolCallRepairFunction, ToolSet } from "ai"
import type * as Auth from "../../foundation/credential/Auth.ts"
import type * as LLMClient from "../../llm/route/LLMClient.ts"
import type * as ProviderV1 from "../ProviderV1.ts"

/** A call as the loop would make it through the model SDK. */
export interface NativeCall {
  readonly model: ProviderV1.Model
  readonly provider: ProviderV1.Info
  /** What the user has stored for the provider. */
  readonly auth: Pick<Auth.Info, "type"> | undefined
  readonly llmClient: LLMClient.Interface
  readonly messages: ReadonlyArray<ModelMessage>
  readonly tools: ToolSet
  /** Mends calls that went wrong, or hands them to a tool that no model is told of. */
  readonly repair?: { readonly call: ToolCallRepairFunction<ToolSet>; readonly tool: string } | undefined
  readonly toolChoice?: "required" | undefined
  readonly temperature?: number | undefined
  readonly topP?: number | undefined
  readonly topK?: number | undefined
  readonly maxOutputTokens?: number | undefined
  /** Not yet under the provider's name. */
  readonly providerOptions?: Readonly<Record<string, unknown>> | undefined
  readonly headers?: Readonly<Record<string, string>> | undefined
  readonly abort: AbortSignal
  /** How often a request is sent again unseen. */
  readonly retries?: number | undefined
}
