import { OpenAICompatibleChatLanguageModel } from "@ai-sdk/openai-compatible"
import type {
  LanguageModelV4,
  LanguageModelV4CallOptions,
  LanguageModelV4Content,
  LanguageModelV4StreamPart,
} from "@ai-sdk/provider"
import { rewriteLines } from "../rewriteLines.ts"
import { convertToOpenAICompatibleChatMessages } from "./chatMessages.ts"
import type { Connection } from "./createOpenaiCompatible.ts"

/** Within texts the quotes are escaped, so that only the field itself is found. */
const withKnownNames = (text: string) => text.replace(/"reasoning_text"\s*:/g, '"reasoning_content":')

/** The package knows the reasoning under another name. */
const readingReasoning =
  (send: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await send(input, init)
    if (!response.headers.get("content-type")?.includes("application/json"))
      return rewriteLines(response, withKnownNames)
    const { status, headers } = response
    return new Response(withKnownNames(await response.text()), { status, headers })
  }

const opaqueIn = (body: unknown): unknown => {
  const [choice] = (body as { readonly choices?: ReadonlyArray<any> })?.choices ?? []
  return (choice?.delta ?? choice?.message)?.reasoning_opaque
}

const ends = new Set(["reasoning-end", "text-end", "tool-call"])

const withOpaque = <A extends LanguageModelV4StreamPart | LanguageModelV4Content>(
  part: A,
  reasoningOpaque: string,
): A => {
  const { providerMetadata = {} } = part as { readonly providerMetadata?: Readonly<Record<string, object>> }
  return {
    ...part,
    providerMetadata: { ...providerMetadata, copilot: { ...providerMetadata["copilot"], reasoningOpaque } },
  }
}

/** Keeps the token with each part that ends after it came, and with a part of its own when none does. */
const keepOpaque = (latest: () => string | undefined) => {
  let isKept = false
  return new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
    transform: (part, stream) => {
      const opaque = latest()
      if (opaque !== undefined && ends.has(part.type)) {
        isKept = true
        return stream.enqueue(withOpaque(part, opaque))
      }
      if (part.type === "finish" && opaque !== undefined && !isKept) {
        const id = "reasoning-opaque"
        stream.enqueue({ type: "reasoning-start", id })
        stream.enqueue(withOpaque({ type: "reasoning-end", id }, opaque))
      }
      stream.enqueue(part)
    },
  })
}

export const chatModel = (modelId: string, { provider, url, headers, fetch }: Connection): LanguageModelV4 => {
  /** A model for one call, which notes the token of its answer. */
  const modelFor = ({ prompt }: LanguageModelV4CallOptions) => {
    let opaque: string | undefined
    const note = (body: unknown) => {
      const found = opaqueIn(body)
      if (typeof found === "string" && found) opaque = found
    }
    const model = new OpenAICompatibleChatLanguageModel(modelId, {
      // Under this name it looks for its options.
      provider: "copilot.chat",
      url,
      headers,
      fetch: readingReasoning(fetch),
      includeUsage: true,
      transformRequestBody: (body) => ({ ...body, messages: convertToOpenAICompatibleChatMessages(prompt) }),
      metadataExtractor: {
        extractMetadata: async ({ parsedBody }) => {
          note(parsedBody)
          return undefined
        },
        createStreamExtractor: () => ({ processChunk: note, buildMetadata: () => undefined }),
      },
    })
    return { model, latest: () => opaque }
  }

  return {
    specificationVersion: "v4",
    provider: `${provider}.chat`,
    modelId,
    supportedUrls: { "image/*": [/^https?:\/\//] },
    doGenerate: async (options) => {
      const { model, latest } = modelFor(options)
      const answer = await model.doGenerate(options)
      const opaque = latest()
      return opaque === undefined
        ? answer
        : { ...answer, content: answer.content.map((part) => withOpaque(part, opaque)) }
    },
    doStream: async (options) => {
      const { model, latest } = modelFor(options)
      const answer = await model.doStream(options)
      return { ...answer, stream: answer.stream.pipeThrough(keepOpaque(latest)) }
    },
  }
}
