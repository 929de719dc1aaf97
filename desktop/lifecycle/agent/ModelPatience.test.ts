import { expect, it, vi } from "vitest"
import { agentTurns } from "../tools/agentTurns.ts"
import { ModelPatience, untilImpatient } from "./ModelPatience.ts"

it.each([
  ["fails", async () => ({ isWorking: true, modelFailure: "Overloaded" }), 30],
  ["says nothing", async () => ({ isWorking: true }), 90],
  ["can't be asked for, since the engine hangs", () => Promise.reject(new Error("No answer")), 90],
])("a turn whose model %s is given up, and not at once", async (_, answer, looks) => {
  const look = vi.fn(answer)
  const patience = new ModelPatience(agentTurns.page.limits)
  await expect(untilImpatient(patience, look, new AbortController().signal, 1)).rejects.toThrow(
    "The model did not answer",
  )
  expect(look).toHaveBeenCalledTimes(looks)
})
