/** Calls a server's tool for a script: with the consent of the user, and between the hooks of plugins. */
import { Effect } from "effect"
import type * as MCP from "../../mcp/MCP.ts"
import type * as Plugin from "../../plugin/Plugin.ts"
import { inToolSpan } from "../inToolSpan.ts"
import type { ToolContext } from "../ToolContext.ts"
import type { CallContext } from "./catalogue/ToolDefinition.ts"
import type { CatalogueEntry } from "./serverTools.ts"

interface Services {
  readonly mcp: MCP.Interface
  readonly plugins: Plugin.Interface
}

export const invokeChildTool = Effect.fn("RivuZidi.invokeChildTool")(function* (
  { mcp, plugins }: Services,
  { key, tool }: CatalogueEntry,
  args: unknown,
  context: ToolContext & { readonly callID: string },
  { untimed }: CallContext,
) {
  const { sessionID, callID, abort } = context
  const call = { tool: key, sessionID, callID }
  yield* plugins.trigger("tool.execute.before", call, { args })
  const asked = untimed(context.ask({ permission: key, metadata: {}, patterns: ["*"], always: ["*"] }))
  const answer = yield* asked.pipe(Effect.andThen(mcp.callTool(tool, args, abort)), inToolSpan(key, context))
  yield* plugins.trigger("tool.execute.after", { ...call, args }, answer)
  return answer
})
