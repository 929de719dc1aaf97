import { expect, it } from "vitest"
import { exampleRuns } from "../../testing/exampleRuns.ts"
import { workflowProgressModel } from "./workflowProgress.ts"

it("a run that its user has begun again says no more why it failed, nor that it has to be begun again", () => {
  const workflow = exampleRuns().failed.workspace.workflow!
  const failure = { ...workflow.failure!, code: "QUALITY_BLOCKED" }
  const model = (status: "RETRYABLE_FAILED" | "RUNNING") =>
    workflowProgressModel({ ...workflow, status, failure }, 0, { transitionPending: false })
  expect(model("RETRYABLE_FAILED").titleKey).toBe("standard.generation.qualityBlocked.title")
  expect(model("RUNNING").titleKey).toBe("standard.workflow.running")
})
