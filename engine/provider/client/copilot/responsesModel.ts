import type { LanguageModelV4, LanguageModelV4CallOptions } from "@ai-sdk/provider"
import type { Connection } from "./createOpenaiCompatible.ts"

// A plain import would have the engine load the package when it starts, wherever it runs as one file.
const { OpenAIResponsesLanguageModel } = await import("@ai-sdk/openai/internal")

type Options = Readonly<Record<string, unknown>>

const renamed = (options: Options, from: string, to: string): Options => {
  const { [from]: own, ...others } = options
  return own === undefined ? options : { ...others, [to]: own }
}

/** The package knows its options under its maker's name only. The engine keeps those of Copilot apart. */
const renameIn = <A>(value: A, field: string, from: string, to: string): A => {
  if (typeof value !== "object" || value === null || !(field in value)) return value
  const options = (value as Readonly<Record<string, Options | undefined>>)[field]
  return options ? { ...value, [field]: renamed(options, from, to) } : value
}

const toPackage = <A>(owner: A): A => renameIn(owner, "providerOptions", "copilot", "openai")
const fromPackage = <A>(part: A): A => renameIn(part, "providerMetadata", "openai", "copilot")

interface ResponsesModelConfig {
  readonly isReasoningModel: boolean
  /** As what a system message is sent, if at all. */
  readonly systemMessageMode: "system" | "developer" | "remove"
}

export const getResponsesModelConfig = (modelId: string): ResponsesModelConfig => {
  const isReasoningModel = /^(o|gpt-5|codex-|computer-use)/.test(modelId) && !modelId.startsWith("gpt-5-chat")
  const refusesSystem = /^o1-(mini|preview)/.test(modelId)
  return {
    isReasoningModel,
    systemMessageMode: refusesSystem ? "remove" : isReasoningModel ? "developer" : "system",
  }
}

/** The package knows fewer reasoning models than Copilot has. Of newer ones it knows more than we do. */
const withModelConfig = (modelId: string, options: LanguageModelV4CallOptions): LanguageModelV4CallOptions => {
  const { isReasoningModel, systemMessageMode } = getResponsesModelConfig(modelId)
  if (!isReasoningModel) return options
  const copilot = { forceReasoning: true, systemMessageMode, ...options.providerOptions?.["copilot"] }
  return { ...options, providerOptions: { ...options.providerOptions, copilot } }
}

const forPackage = (modelId: string, given: LanguageModelV4CallOptions): LanguageModelV4CallOptions => {
  const options = withModelConfig(modelId, given)
  const prompt = options.prompt.map((message) => {
    const content = typeof message.content === "string" ? message.content : message.content.map(toPackage)
    return { ...toPackage(message), content } as typeof message
  })
  return { ...toPackage(options), prompt }
}

export const responsesModel = (modelId: string, { provider, url, headers, fetch }: Connection): LanguageModelV4 => {
  const model = new OpenAIResponsesLanguageModel(modelId, { provider: `${provider}.responses`, url, headers, fetch })
  return {
    specificationVersion: "v4",
    provider: model.provider,
    modelId,
    supportedUrls: model.supportedUrls,
    doGenerate: async (options) => {
      const answer = await model.doGenerate(forPackage(modelId, options))
      return { ...fromPackage(answer), content: answer.content.map(fromPackage) }
    },
    doStream: async (options) => {
      const answer = await model.doStream(forPackage(modelId, options))
      const rename = new TransformStream({ transform: (part, stream) => stream.enqueue(fromPackage(part)) })
      return { ...answer, stream: answer.stream.pipeThrough(rename) }
    },
  }
}
