import type { TessaretClient } from "@vantelo/engine/client/createTessaretClient"
import type { Session, SessionMessage, SessionStatus } from "@vantelo/engine/client/operations"
import { pause } from "@vantelo/engine/client/pause"
import { asOlder } from "./newerMessages.ts"

type Client = TessaretClient<"data">

const untilNextLook = 1000

/** All that was said, in pages of the greatest length that the engine gives. */
const messagesOf = async (client: Client, sessionID: string) => {
  const all: SessionMessage[] = []
  let cursor: string | undefined
  do {
    const place = cursor === undefined ? { order: "asc" as const } : { cursor }
    const page = await client.v2.sessionMessages({ sessionID, limit: 200, ...place })
    all.push(...page!.data)
    cursor = page!.cursor.next
  } while (cursor !== undefined)
  return all
}

interface News {
  readonly session: Session
  readonly messages: ReturnType<typeof asOlder>
  readonly status: SessionStatus
}

/**
 * Tells what happens in a session that goes on through the newer routes. Its folder hears nothing of that, and a page can hold
 * few connections, so it looks whether something was added.
 */
export const followNewer = async (client: Client, sessionID: string, tell: (news: News) => void, end: AbortSignal) => {
  const of = { sessionID }
  for (let known = ""; !end.aborted; await pause(untilNextLook, end)) {
    const [newest, active] = await Promise.all([
      client.v2.sessionMessages({ ...of, limit: 1 }),
      client.v2.sessionActive(),
    ])
    const isBusy = sessionID in active!.data
    const found = JSON.stringify([newest!.data, isBusy])
    if (found === known || newest!.data.length === 0) continue
    known = found
    const session = (await client.session.get(of))!
    const messages = asOlder(session, await messagesOf(client, sessionID))
    if (!end.aborted) tell({ session, messages, status: { type: isBusy ? "busy" : "idle" } })
  }
}
