import { expect, it } from "vitest"
import { failedStep } from "../workflow/workflowFailure.ts"
import {
  agentToolFailureCode,
  isRetryablePageFailure,
  missingCallCode,
  modelFailureCode,
  sessionFailureCode,
} from "./agentFailures.ts"

const failure = { type: "session.error", eventId: "e", sessionId: "s" } as const

it.each([
  ["a wrong key", { ...failure, error: "Unauthorized", modelRefused: true }, "MODEL_REFUSED"],
  ["an unpaid model", { ...failure, error: "402", modelRefused: true, isUnpaid: true }, "MODEL_OUT_OF_CREDIT"],
  [
    "an account that is used up",
    { ...failure, error: "Your credit balance is too low", modelRefused: true },
    "MODEL_OUT_OF_CREDIT",
  ],
  ...["x does not support tools", "No endpoints found that support tool use."].map(
    (error) => ["a model without tools", { ...failure, error, modelRefused: true }, "MODEL_LACKS_TOOLS"] as const,
  ),
  [
    "a request that is too large for a minute",
    { ...failure, error: "Limit of tokens per minute: 8000. Upgrade at /settings/billing", modelRefused: true },
    "MODEL_REFUSED",
  ],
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

it.each([
  ["Rate limit reached.", "MODEL_RATE_LIMITED"],
  ["Too Many Requests", "MODEL_RATE_LIMITED"],
  ["Rate limit reached: 3 per min. Try again in 20s, or add a payment method.", "MODEL_RATE_LIMITED"],
  ["The model is overloaded.", "MODEL_RATE_LIMITED"],
  ["您的账户已达到速率限制", "MODEL_RATE_LIMITED"],
  ["You exceeded your current quota, please check your plan and billing details.", "MODEL_OUT_OF_CREDIT"],
  ["You exceeded your quota. Read https://example.com/docs/rate-limits.", "MODEL_OUT_OF_CREDIT"],
  ["您的账户已欠费，请充值后重试。", "MODEL_OUT_OF_CREDIT"],
  ["fetch failed", "MODEL_NETWORK_ERROR"],
  [undefined, "MODEL_NETWORK_ERROR"],
])("a model that was given up after it had said %j tells why", (message, code) => {
  expect(modelFailureCode(message)).toBe(code)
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

it.each([
  ["Page compatibility: a text leaves the canvas by 95 px", "PAGE_REFUSED"],
  ["Model tried to call unavailable tool 'invalid'", "MODEL_OUTPUT_INVALID"],
])("a page that never came through tells whether it was faulty or cut off: %s", (error, failureCode) => {
  const told = failedStep({ failureCode: agentToolFailureCode(error), message: "", failedAt: "" })
  expect(told).toMatchObject({ failureCode, resumeAction: "RETRY_STEP" })
})

it.each([
  ["I have no photographs.", "AGENT_DECLINED"],
  ['```json\n{"name": "vantelo_save_page", "arguments": {}}\n```', "MODEL_LACKS_TOOLS"],
  ['<invoke name="vantelo_save_page">', "MODEL_LACKS_TOOLS"],
  ["functions.vantelo_save_page:0", "MODEL_LACKS_TOOLS"],
  ["", "SESSION_DISCONNECTED"],
])("a turn that ended without a call tells a reason that people can read: %j", (words, failureCode) => {
  expect(failedStep({ failureCode: missingCallCode(words), message: words, failedAt: "" })).toMatchObject({
    failureCode,
  })
})
