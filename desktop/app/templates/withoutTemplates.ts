/*
 * Makes one handler for each template channel that refuses each request, in the response shape of
 * that channel, so pages need no special case.
 */
import { VANTELO_TEMPLATE_IPC as channels } from "@vantelo/contracts/templateChannels"
import { VANTELO_DESKTOP_API_VERSION } from "@vantelo/contracts/envelope"
import type { Answers } from "../channels/answering.ts"

/**
 * Channels not named here fall back to TEMPLATE_RUNTIME_UNAVAILABLE.
 */
const codes: Partial<Record<keyof typeof channels, string>> = {
  list: "TEMPLATE_CATALOG_UNAVAILABLE",
  detail: "TEMPLATE_NOT_FOUND",
}

/** What pages hear where the application has no templates. */
export const withoutTemplates = Object.fromEntries(
  Object.entries(channels).map(([key, channel]) => {
    const code = codes[key as keyof typeof channels] ?? "TEMPLATE_RUNTIME_UNAVAILABLE"
    const refuse = (refused: string) =>
      channel.response.parse({ schemaVersion: VANTELO_DESKTOP_API_VERSION, ok: false, error: { code: refused } })
    // A request that doesn't fit the channel hears INVALID_REQUEST instead.
    return [key, async (asked: unknown) => refuse(channel.request.safeParse(asked).success ? code : "INVALID_REQUEST")]
  }),
) as unknown as Answers<typeof channels>
