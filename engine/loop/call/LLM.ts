/**
 * Asks a model and gives its answer as it comes. The tools that the model calls run within the stream:
 *
 *     yield* Stream.runForEach(llm.stream({ model, messages, tools, … }), (event) => …)
 */
import { experimental_streamTextLowMemory, type LanguageModelMiddleware, wrapLanguageModel } from "ai"
import { Context, Effect, Layer, Stream } from "effect"
import * as Config from "../../config/Config.ts"
import * as Auth from "../../foundation/credential/Auth.ts"
import { asText, errorMessage } from "../../foundation/error/errorFormat.ts"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import * as ContextBridge from "../../foundation/instance/ContextBridge.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { answerEvents } from "../../llm/answerEvents.ts"
import type { LLMEvent } from "../../llm/LLMEvent.ts"
import * as Permission from "../../permission/Permission.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import type * as LLMNativeRuntime from "../../provider/native/LLMNativeRuntime.ts"
import * as Provider from "../../provider/Provider.ts"
import * as ProviderTransform from "../../provider/transform/ProviderTransform.ts"
import * as LLMRequestPrep from "./LLMRequestPrep.ts"
import { recorded } from "./recorded.ts"
import { INVALID_TOOL, repairToolCall } from "./repairToolCall.ts"
import type { StreamInput } from "./StreamInput.ts"
import { directWorkflow, isWorkflowModel } from "./workflowModel.ts"

export { OUTPUT_TOKEN_MAX } from "../../provider/transform/ProviderTransform.ts"
export { hasToolCalls } from "./LLMRequestPrep.ts"
export type { StreamInput } from "./StreamInput.ts"

// What a provider can't do is for the log at most, and the SDK's warnings go to the console.
globalThis.AI_SDK_LOG_WARNINGS = false

export interface Interface {
  /** Nothing is asked before somebody reads, and who stops reading hangs up. */
  readonly stream: (input: StreamInput) => Stream.Stream<LLMEvent, unknown>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/LLM") {}

/** All that the model says, without its thoughts. */
export const textOf = <E>(answer: Stream.Stream<LLMEvent, E>): Effect.Effect<string, E> =>
  Stream.runFold(
    answer,
    () => "",
    (text, event) => (event.type === "text-delta" ? text + event.text : text),
  )

/**
 * The last changes before a request is written. The SDK would refuse calls of a tool that it doesn't offer, and throw away
 * the answer of a model that calls none although it should, so it hears of neither.
 */
const adaptRequest = (
  { model, toolChoice }: StreamInput,
  { messageTransformOptions }: LLMRequestPrep.Prepared,
): LanguageModelMiddleware => ({
  transformParams: async ({ params }) => {
    const tools = params.tools?.filter(({ name }) => name !== INVALID_TOOL) ?? []
    return {
      ...params,
      prompt: ProviderTransform.message(params.prompt, model, messageTransformOptions),
      ...(params.tools && { tools }),
      ...(toolChoice && tools.length > 0 && { toolChoice: { type: toolChoice } }),
    }
  },
})

const asError = (thrown: unknown) => (thrown instanceof Error ? thrown : new Error(asText(thrown)))

/** Few engines do so, and the start of the others doesn't wait for all that it takes. */
const askNatively = Effect.fnUntraced(function* (call: Omit<LLMNativeRuntime.NativeCall, "llmClient" | "repair">) {
  const runtime = yield* Effect.promise(() => import("../../provider/native/LLMNativeRuntime.ts"))
  const repair = { call: repairToolCall, tool: INVALID_TOOL }
  return runtime.stream({ ...call, llmClient: yield* runtime.client, repair })
})

/** Whatever is still going on when the reader is done is aborted. */
const callSignal = Effect.map(
  Effect.acquireRelease(
    Effect.sync(() => new AbortController()),
    (controller) => Effect.sync(() => controller.abort()),
  ),
  ({ signal }) => signal,
)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const credentials = yield* Auth.Service
    const providers = yield* Provider.Service
    const plugin = yield* Plugin.Service
    const permissions = yield* Permission.Service
    const flags = yield* RuntimeFlags.Service

    const run = Effect.fn("LLM.run")(function* (input: StreamInput, abort: AbortSignal) {
      const { model, agent, sessionID } = input
      const facts = {
        providerID: model.providerID,
        modelID: model.id,
        "session.id": sessionID,
        small: String(input.small ?? false),
        agent: agent.name,
        mode: agent.mode,
      }
      yield* Effect.logInfo("stream", facts)
      const found = yield* Effect.all(
        {
          language: providers.getLanguage(model),
          settings: config.get(),
          provider: providers.getProvider(model.providerID),
          auth: credentials.get(model.providerID),
        },
        { concurrency: "unbounded" },
      )
      const { settings, auth } = found
      const provider = found.provider ?? (yield* new Provider.ModelNotFoundError({ ...model, modelID: model.id }))
      const isWorkflow = isWorkflowModel(found.language)
      const request = yield* LLMRequestPrep.prepare({ ...input, provider, auth, plugin, flags, isWorkflow })
      const bridge = yield* ContextBridge.make()
      const language = isWorkflowModel(found.language)
        ? directWorkflow({ language: found.language, input, request, abort, permissions, bridge })
        : found.language

      const native = flags.experimentalNativeLlm
        ? yield* askNatively({
            ...request,
            ...request.params,
            model,
            provider,
            auth,
            abort,
            providerOptions: request.params.options,
            toolChoice: input.toolChoice,
            retries: input.retries,
          })
        : undefined
      yield* Effect.logInfo("llm runtime selected", {
        "llm.runtime": native?.type === "supported" ? "native" : "sdk",
        "llm.provider": model.providerID,
        "llm.model": model.id,
        ...(native?.type === "unsupported" && { "llm.native_unsupported_reason": native.reason }),
      })
      if (native?.type === "supported") return native.stream
      if (native)
        yield* Effect.logInfo("native runtime unavailable; falling back to sdk", { ...facts, reason: native.reason })

      const { temperature, topP, topK, maxOutputTokens, options } = request.params
      // Nobody asks for the whole answer afterwards, so the SDK keeps no copy of it.
      const { fullStream } = experimental_streamTextLowMemory({
        model: wrapLanguageModel({ model: language as never, middleware: adaptRequest(input, request) }),
        messages: [...request.messages],
        allowSystemInMessages: true,
        tools: request.tools,
        headers: request.headers,
        providerOptions: ProviderTransform.providerOptions(model, options) as never,
        abortSignal: abort,
        maxRetries: input.retries ?? 0,
        include: { rawChunks: model.providerID.includes("github-copilot") },
        repairToolCall,
        onError: ({ error }) =>
          void bridge.fork(Effect.logError("stream error", { ...facts, error: errorMessage(error) })),
        ...(temperature !== undefined && { temperature }),
        ...(topP !== undefined && { topP }),
        ...(topK !== undefined && { topK }),
        ...(maxOutputTokens !== undefined && { maxOutputTokens }),
        runtimeContext: { userId: settings.username ?? "unknown", sessionId: sessionID },
        // For integrations that plugins have registered with the SDK.
        telemetry: {
          isEnabled: settings.experimental?.openTelemetry === true,
          functionId: "session.llm",
          includeRuntimeContext: { userId: true, sessionId: true },
        },
      })
      return answerEvents(fullStream, asError)
    })

    const stream: Interface["stream"] = (input) =>
      Stream.unwrap(
        Effect.gen(function* () {
          const answer = yield* run(input, yield* callSignal)
          const { experimental, username = "unknown" } = yield* config.get()
          return experimental?.openTelemetry ? recorded(answer, input, username) : answer
        }),
      )

    return Service.of({ stream })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, Auth.node, Provider.node, Plugin.node, Permission.node, RuntimeFlags.node],
})

export const use = serviceUse(Service)
