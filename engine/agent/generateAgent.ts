/** Has a model write an agent from a description of what it is for. */
import { generateText, type LanguageModel, type ModelMessage, Output, streamText } from "ai"
import { Schema } from "effect"
import type { Model } from "../provider/ProviderV1.ts"
import * as ProviderTransform from "../provider/transform/ProviderTransform.ts"

export const GeneratedAgent = Schema.Struct({
  identifier: Schema.String,
  whenToUse: Schema.String,
  systemPrompt: Schema.String,
})
export type GeneratedAgent = typeof GeneratedAgent.Type

/** For the model SDK: it tells the model, and checks the answer. */
const schema = Schema.toStandardSchemaV1(Schema.toStandardJSONSchemaV1(GeneratedAgent))

const request = (description: string, taken: ReadonlyArray<string>) =>
  [
    `Create an agent configuration based on this request: "${description}".`,
    "",
    `IMPORTANT: The following identifiers already exist and must NOT be used: ${taken.join(", ")}`,
    "  Return ONLY the JSON object, no other text, do not wrap in backticks",
  ].join("\n")

interface Input {
  readonly description: string
  /** The names of the agents that exist. */
  readonly taken: ReadonlyArray<string>
  readonly system: ReadonlyArray<string>
  readonly language: Exclude<LanguageModel, string>
  readonly model: Model
  /** The user's subscription pays, and wants the system prompt among the options and a stream. */
  readonly isSubscription: boolean
  readonly isTraced: boolean
  /** For the traces. */
  readonly userId: string
}

export const generateAgent = async (input: Input): Promise<GeneratedAgent> => {
  const { description, taken, system, language, model, isSubscription, isTraced, userId } = input
  const question: ModelMessage = { role: "user", content: request(description, taken) }
  const common = {
    model: language,
    output: Output.object({ schema }),
    temperature: 0.3,
    runtimeContext: { userId },
    telemetry: { isEnabled: isTraced, includeRuntimeContext: { userId: true } },
    allowSystemInMessages: true,
  }
  if (!isSubscription) {
    const texts = system.map((content): ModelMessage => ({ role: "system", content }))
    const { output } = await generateText({ ...common, messages: [...texts, question] })
    return output
  }
  const options = { instructions: system.join("\n"), store: false }
  const result = streamText({
    ...common,
    messages: [question],
    providerOptions: ProviderTransform.providerOptions(model, options) as never,
    onError: () => {},
  })
  for await (const part of result.fullStream) if (part.type === "error") throw part.error
  return result.output
}
