import { homePage } from "../../foundation/environment/homePage.ts"

const referrer = { "HTTP-Referer": homePage, "X-Title": "tessaret" }

/** By these, providers know who calls, and what their models may do for it. */
export const ownHeaders = {
  anthropic: { "anthropic-beta": "interleaved-thinking-2025-05-14,fine-grained-tool-streaming-2025-05-14" },
  cerebras: { "X-Cerebras-3rd-Party-Integration": "tessaret" },
  kilo: referrer,
  llmgateway: { ...referrer, "X-Source": "tessaret" },
  nvidia: { ...referrer, "X-BILLING-INVOKE-ORIGIN": "Tessaret" },
  openrouter: referrer,
  vercel: { "http-referer": homePage, "x-title": "tessaret" },
  zenmux: referrer,
} as const satisfies Readonly<Record<string, Readonly<Record<string, string>>>>
