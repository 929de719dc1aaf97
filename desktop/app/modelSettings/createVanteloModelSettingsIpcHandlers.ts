import { VANTELO_MODEL_SETTINGS_IPC as channels } from "@vantelo/contracts/modelSettings"
import { resolveVanteloAgentEnvironment } from "../../lifecycle/agent/agentEnvironment.ts"
import { type Answers, answering, type FailureCode, type ReportFailure } from "../channels/answering.ts"
import {
  ModelSettingsStorageUnavailableError,
  type VanteloModelSettingsService,
} from "./createVanteloModelSettingsService.ts"
import { currentModel } from "./currentModel.ts"

const codeOf: FailureCode = (cause) =>
  cause instanceof ModelSettingsStorageUnavailableError ? "STORAGE_UNAVAILABLE" : undefined

/** `onChange` is told whenever the engine may have to start anew. */
export const createVanteloModelSettingsIpcHandlers = (
  settings: VanteloModelSettingsService,
  report: ReportFailure,
  onChange: () => void,
): Answers<typeof channels> => {
  const answer = answering(report, codeOf)
  return {
    get: answer(channels.get, "getModelSettings", async () => {
      const stored = await settings.get()
      if (stored) return { settings: stored }
      return currentModel(resolveVanteloAgentEnvironment(undefined) ?? {}) ? { hasModelOfItsOwn: true as const } : {}
    }),
    save: answer(channels.save, "saveModelSettings", async (input) => {
      const saved = await settings.save(input)
      onChange()
      return { settings: saved }
    }),
    remove: answer(channels.remove, "removeModelSettings", async () => {
      await settings.remove()
      onChange()
      return {}
    }),
    testConnection: answer(channels.testConnection, "testModelConnection", async (input) => ({
      result: await settings.testConnection(input),
    })),
    cancelConnectionTest: answer(channels.cancelConnectionTest, "cancelModelConnection", ({ requestId }) => {
      settings.cancelConnectionTest(requestId)
      return { result: { status: "cancelled" as const } }
    }),
  }
}
