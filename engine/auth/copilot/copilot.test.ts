/*
 * Checks three parts of the Copilot support on plain values, without any network. Request bodies
 * go through `aboutRequest`, which decides whether a person or an agent is asking and whether a
 * picture is included. Made-up model descriptions go through `build`, which derives variants,
 * price and protocol. Typed addresses go through `enterpriseIn`. The small builders at the top of
 * each section keep the tables down to what differs between cases.
 */
import { describe, expect, it } from "vitest"
import { SYNTHETIC_ATTACHMENT_PROMPT } from "../../session/MessageV2.ts"
import { aboutRequest } from "./aboutRequest.ts"
import { enterpriseIn } from "./deployments.ts"
import { build, type RemoteModel } from "./remoteModel.ts"

const user = (...content: ReadonlyArray<object>) => ({ role: "user", content })
const words = { type: "text", text: "Hello" }
const result = (...content: ReadonlyArray<object>) => ({ type: "tool_result", content })
/**
 * The text by which `aboutRequest` tells pictures handed on from a tool from those that a person
 * sent, though both have the role "user".
 */
const attachment = { type: "text", text: SYNTHETIC_ATTACHMENT_PROMPT }

// Each case has a label, a path, a body and the expected verdict. The path matters as much as the
// body: `messages` is read one way under "completions" and as Anthropic's protocol elsewhere,
// where a tool's result also has the role "user" and only a part of another type makes it a
// question.
describe("a request counts as", () => {
  it.each<[string, string, object, string]>([
    ["a question", "/chat/completions", { messages: [user(words)] }, "person"],
    ["a question", "/chat/completions", { messages: [{ role: "user", content: "Hello" }] }, "person"],
    ["a tool's answer", "/chat/completions", { messages: [user(words), { role: "tool", content: "" }] }, "agent"],
    [
      "a tool's picture",
      "/chat/completions",
      { messages: [user(attachment, { type: "image_url" })] },
      "agent, picture",
    ],
    ["a question", "/responses", { input: [user({ type: "input_image" })] }, "person, picture"],
    ["a tool's answer", "/responses", { input: [user(words), { type: "function_call_output" }] }, "agent"],
    ["a question", "/v1/messages", { messages: [user(result(), words)] }, "person"],
    ["a tool's answer", "/v1/messages", { messages: [user(result({ type: "image" }))] }, "agent, picture"],
    ["nothing that is known", "/v1/messages", { messages: "?" }, "person"],
  ])("%s at %s", (_, path, body, expected) => {
    // The body is sent as text because `aboutRequest` parses it. In the last case `messages` is a
    // string, which has no `some`; the error is caught there, and the answer falls back to a
    // person without a picture.
    const { isFromAgent, hasPicture } = aboutRequest(new URL(path, "https://copilot.example"), JSON.stringify(body))
    expect(`${isFromAgent ? "agent" : "person"}${hasPicture ? ", picture" : ""}`).toBe(expected)
  })
})

type Supports = RemoteModel["capabilities"]["supports"]

/**
 * The chat endpoint is listed in each model, so the tests also show that the second endpoint is
 * preferred to it.
 */
const remote = (supports: Supports, endpoint = "/v1/messages"): RemoteModel => ({
  id: "opus-4.7",
  name: "Opus",
  version: "opus-4.7-2026-01-01",
  model_picker_enabled: true,
  supported_endpoints: ["/chat/completions", endpoint],
  billing: { token_prices: { batch_size: 1_000_000, default: { input_price: 300, output_price: 1500 } } },
  capabilities: { family: "opus", limits: { max_prompt_tokens: 1000, max_output_tokens: 100 }, supports },
})

describe("a model", () => {
  // From a maximum of 32,000 the cases expect 31,999 for "max", one below it, and 16,000 for
  // "high", half of it.
  const enabled = (budgetTokens: number) => ({ thinking: { type: "enabled", budgetTokens } })
  const adaptive = { thinking: { type: "adaptive", display: "summarized" }, effort: "low" }

  it.each<[string, Supports, object | undefined]>([
    ["a budget", { max_thinking_budget: 32_000 }, { max: enabled(31_999), high: enabled(16_000) }],
    ["its own measure", { adaptive_thinking: true, reasoning_effort: ["low"] }, { low: adaptive }],
    ["nothing", {}, undefined],
  ])("thinks with %s", (_, supports, expected) => {
    const { variants, capabilities } = build("opus", remote(supports), "https://copilot.example")
    expect(variants).toEqual(expected)
    // Without variants a model must not claim to reason, so the two are checked together.
    expect(capabilities.reasoning).toBe(expected !== undefined)
  })

  it("has its price, and the address of its protocol", () => {
    const url = "https://copilot.example"
    // A price of 300 for a batch of 1,000,000 is expected as 3, and 1500 as 15; cache prices that
    // aren't given become 0. The release date is what follows the id in the version.
    expect(build("opus", remote({}), url)).toMatchObject({
      api: { id: "opus-4.7", url: `${url}/v1`, npm: "@ai-sdk/anthropic", endpoint: "messages" },
      cost: { input: 3, output: 15, cache: { read: 0, write: 0 } },
      release_date: "2026-01-01",
    })
    // The same model with the other endpoint: the address stays without "/v1", and the effort is
    // expressed in that protocol's own options.
    const { api, variants } = build("opus", remote({ reasoning_effort: ["high"] }, "/responses"), url)
    expect(api).toMatchObject({ url, npm: "@ai-sdk/github-copilot", endpoint: "responses" })
    expect(variants).toMatchObject({ high: { reasoningEffort: "high", reasoningSummary: "auto" } })
  })
})

it("a company's own GitHub is found by its address, and nobody else's", () => {
  const enterprise = (enterpriseUrl: string) => enterpriseIn({ deploymentType: "enterprise", enterpriseUrl })
  // Scheme and closing slash are dropped, and the bare host remains.
  expect(enterprise("https://acme.ghe.com/")).toBe("acme.ghe.com")
  // The deployment type decides: an address left over beside "github.com" is ignored.
  expect(enterpriseIn({ deploymentType: "github.com", enterpriseUrl: "acme.ghe.com" })).toBeUndefined()
  // The first two have no host at all. In the others the company's name stands before an "@" or in
  // the query, while the host is a different one. The second argument of `expect` names the
  // failing input.
  for (const typed of ["", "https://", "acme.ghe.com@evil.example", "evil.example?acme.ghe.com"])
    expect(() => enterprise(typed), typed).toThrow()
})
