import { expect, it } from "vitest"
import { generationActivity } from "./agentActivity.ts"

it("says that the model doesn't answer, instead of what the agent would do", () => {
  const activity = { state: "running", step: "authoring", completedToolCalls: 0 } as const
  expect(generationActivity(activity, 3).currentKey).toBe("agentActivity.generation.current.authoring")
  expect(generationActivity({ ...activity, state: "waiting-model" }, 3).currentKey).toBe(
    "standard.workflow.waitingModel",
  )
})
