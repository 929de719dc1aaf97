import { expect, it } from "vitest"
import { failedStep } from "../workflow/workflowFailure.ts"
import { isRetryablePageFailure, modelFailureCode, sessionFailureCode } from "./agentFailures.ts"

const failure = { type: "session.error", eventId: "e", sessionId: "s" } as const

it.each([
  ["a wrong key", { ...failure, error: "Unauthorized", modelRefused: true }, "MODEL_REFUSED"],
  [
    "no model at all",
    { ...failure, error: "ProviderNoProvidersError: No providers are available\n    at x" },
    "MODEL_REFUSED",
  ],
  [
    "a provider that isn't set up",
    { ...failure, error: "Failed to initialize provider: acme. Set its region" },
    "MODEL_REFUSED",
  ],
  ["anything else in the session", { ...failure, error: "?" }, "SESSION_DISCONNECTED"],
] as const)("%s leads the user to what can be done", (_, event, code) => {
  const failure = { failureCode: sessionFailureCode(event), message: "", failedAt: "" }
  expect(failedStep(failure)).toMatchObject({ failureCode: code, resumeAction: "RETRY_STEP" })
})

it("a model that was given up tells whether it had too many requests", () => {
  const messages = ["Rate limit reached.", "Too Many Requests", "The model is overloaded.", "fetch failed"]
  const limited = "MODEL_RATE_LIMITED"
  const broken = "MODEL_NETWORK_ERROR"
  expect(messages.map(modelFailureCode)).toEqual([limited, limited, broken, broken])
})

it("the agent mends its own pages, and nothing else", () => {
  const failed = (tool: string, error: string) =>
    isRetryablePageFailure({ type: "tool.failed", eventId: "e", sessionId: "s", callId: "c", tool, error })
  expect([
    failed("vantelo_save_page", "Page compatibility: <script> isn't allowed"),
    failed("vantelo_save_page", "Invalid arguments: pageType: expected string"),
    failed("vantelo_save_page", "The disk is full"),
    failed("vantelo_export_pptx", "Invalid arguments: x"),
    failed("vantelo_export_pptx", "Not yet: check it first"),
  ]).toEqual([true, true, false, false, true])
})
