import type { SessionData } from "../data/Data.tsx"
import type { ToolInput } from "../parts/ToolRegistry.ts"
import { taskAgent } from "./taskAgent.ts"

/** The session of a task whose call doesn't name it yet. The engine titles it "Fix tests (@explore subagent)". */
export const taskSession = (
  input: ToolInput,
  parentID: string | undefined,
  sessions: SessionData["session"],
  agents: SessionData["agent"],
): string | undefined => {
  if (!parentID) return undefined
  const description = typeof input["description"] === "string" ? input["description"] : ""
  const { name } = taskAgent(input["subagent_type"], agents)
  return sessions
    .filter((session) => session.parentID === parentID && !session.time.archived)
    .filter(({ title }) => title.startsWith(description) && (!name || title.includes(`@${name}`)))
    .reduce<SessionData["session"][number] | undefined>(
      (newest, session) => (!newest || session.time.created > newest.time.created ? session : newest),
      undefined,
    )?.id
}
