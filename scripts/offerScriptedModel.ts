import { setTimeout as pause } from "node:timers/promises"
import type { Conversation } from "../engine/testing/conversation.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { modelEnvironment } from "../desktop/app/modelSettings/modelEnvironment.ts"
import presentationScript from "../desktop/testing/presentationScript.ts"

/** So that one can watch the agent at work. */
const thinkingMs = 700

const modelId = "scripted"
const limits = { contextLength: 128_000, temperature: 0, maxOutput: 16_000 }

/**
 * Draws decks for developers without a key. The application takes this model from its environment, as long as none is
 * chosen in the settings, which stay as they are.
 */
export const offerScriptedModel = async (): Promise<void> => {
  if (process.env["TESSARET_CONFIG_CONTENT"]) return
  const answer = async (conversation: Conversation) => {
    await pause(thinkingMs)
    return presentationScript(conversation)
  }
  const { baseURL } = await ScriptedModel.open(answer, { models: [modelId] })
  const settings = { providerName: "Scripted model", baseUrl: baseURL, modelId, ...limits }
  Object.assign(process.env, modelEnvironment(settings, "any"))
  console.log(
    `Until you choose a model in the settings, a scripted one draws the decks: ${baseURL}, ID "${modelId}", any key`,
  )
}
