/** The maker's own gateway says when an account has used up what it may, and the user can do something about it. */
import { Predicate } from "effect"
import { schemaAddress } from "../../config/schemaAddress.ts"
import type * as MessageError from "../../foundation/MessageError.ts"
import { readObject } from "../../foundation/network/readObject.ts"
import type { Retryable } from "./SessionRetry.ts"

/** The maker's web site. */
const site = new URL(schemaAddress).origin

const VRELL_UPSELL_MESSAGE = "Free usage exceeded, subscribe to Vrell"
const VRELL_UPSELL_URL = `${site}/vrell`

const count = (number: number, unit: string) => `${number} ${unit}${number === 1 ? "" : "s"}`

/** The two largest units that say something. */
export const resetText = (seconds: number | undefined): string => {
  if (seconds === undefined) return ""
  const whole = Math.max(Math.ceil(seconds), 0)
  const days = Math.floor(whole / 86_400)
  const hours = Math.floor((whole % 86_400) / 3600)
  const minutes = Math.ceil((whole % 3600) / 60)
  const units = [
    [days, "day"],
    [hours, "hour"],
    [days > 0 ? 0 : minutes, "minute"],
  ] as const
  const texts = units.filter(([number]) => number > 0).map(([number, unit]) => count(number, unit))
  return texts.join(" ") || "less than a minute"
}

const textOf = (value: unknown) => (Predicate.isNotNullish(value) ? String(value) : "")

const accountLimit = (body: string, retryAfter: string | undefined, provider: string): Retryable => {
  const { workspace, limitName } = readObject(body)?.metadata ?? {}
  const name = textOf(limitName)
  const seconds = retryAfter?.trim() ? Number(retryAfter) : Number.NaN
  const reset = resetText(Number.isFinite(seconds) ? seconds : undefined)
  const limit = name ? `${name} usage limit` : "Usage limit"
  const message = `${limit} reached. It will reset in ${reset}. To continue using this model now, enable usage from your available balance`
  const link = `${site}/workspace/${encodeURIComponent(textOf(workspace))}/vrell`
  const action = { reason: "account_rate_limit", provider, title: "Vrell limit reached", label: "open settings" }
  return { message: `${message} - ${link}`, action: { ...action, message, link } }
}

type Failure = (typeof MessageError.APIError.Schema.Type)["data"]

export const usageLimit = (
  { responseBody = "", responseHeaders }: Failure,
  provider: string,
): Retryable | undefined => {
  if (responseBody.includes("FreeUsageLimitError")) {
    return {
      message: VRELL_UPSELL_MESSAGE,
      action: {
        reason: "free_tier_limit",
        provider,
        title: "Free limit reached",
        message:
          "Subscribe to Tessaret Vrell for reliable access to the best open-source models, starting at $5/month.",
        label: "subscribe",
        link: VRELL_UPSELL_URL,
      },
    }
  }
  if (!responseBody.includes("VrellUsageLimitError")) return undefined
  return accountLimit(responseBody, responseHeaders?.["retry-after"], provider)
}
