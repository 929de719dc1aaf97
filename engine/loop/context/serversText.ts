import type { Instructions } from "../../mcp/MCP.ts"
import { disabled, type Ruleset } from "../../permission/PermissionRule.ts"

/** A server of which the agent can't use any tool has nothing to tell it. */
const isUseful = ({ tools }: Instructions, rules: Ruleset) =>
  tools.length === 0 || disabled(tools, rules).size < new Set(tools).size

/** Nothing, if no server has anything to say. */
export const serversText = (servers: ReadonlyArray<Instructions>, rules: Ruleset): string | undefined => {
  const useful = servers.filter((server) => isUseful(server, rules))
  if (useful.length === 0) return undefined
  return [
    "<mcp_instructions>",
    ...useful.flatMap(({ name, instructions }) => [
      `  <server name="${name}">`,
      ...instructions.split("\n").map((line) => `    ${line}`),
      "  </server>",
    ]),
    "</mcp_instructions>",
  ].join("\n")
}
