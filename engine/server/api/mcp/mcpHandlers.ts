import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as MCP from "../../../mcp/MCP.ts"
import { McpServerNotFoundError, UnsupportedOAuthError } from "../../answer/apiErrors.ts"
import { InstanceApi } from "../InstanceApi.ts"

const unknown = (name: string) => new McpServerNotFoundError({ name, message: `MCP server not found: ${name}` })

/** A server that the directory doesn't know is the client's mistake. The rest isn't expected. */
const answered = <A, R>(work: Effect.Effect<A, MCP.NotFoundError | MCP.McpError, R>) =>
  work.pipe(
    Effect.catchTag("McpError", (error) => Effect.die(error)),
    Effect.mapError(({ name }) => unknown(name)),
  )

export const mcpHandlers = HttpApiBuilder.group(
  InstanceApi,
  "mcp",
  Effect.fnUntraced(function* (handlers) {
    const servers = yield* MCP.Service

    const requireLogin = Effect.fnUntraced(function* (name: string) {
      if (yield* answered(servers.supportsOAuth(name))) return
      return yield* new UnsupportedOAuthError({ error: `MCP server ${name} does not support OAuth` })
    })

    return handlers.handleAll({
      status: Effect.fn("McpHttpApi.status")(() => servers.status()),
      add: Effect.fn("McpHttpApi.add")(({ payload: { name, config } }) =>
        Effect.map(servers.add(name, config), ({ status }) => status),
      ),
      authStart: Effect.fn("McpHttpApi.authStart")(function* ({ params: { name } }) {
        yield* requireLogin(name)
        return yield* answered(servers.startAuth(name))
      }),
      authCallback: Effect.fn("McpHttpApi.authCallback")(({ params: { name }, payload: { code } }) =>
        answered(servers.finishAuth(name, code)),
      ),
      authAuthenticate: Effect.fn("McpHttpApi.authAuthenticate")(function* ({ params: { name } }) {
        yield* requireLogin(name)
        return yield* answered(servers.authenticate(name))
      }),
      authRemove: Effect.fn("McpHttpApi.authRemove")(function* ({ params: { name } }) {
        yield* answered(servers.supportsOAuth(name))
        yield* servers.removeAuth(name)
        return { success: true as const }
      }),
      connect: Effect.fn("McpHttpApi.connect")(({ params: { name } }) =>
        Effect.as(answered(servers.connect(name)), true),
      ),
      disconnect: Effect.fn("McpHttpApi.disconnect")(({ params: { name } }) =>
        Effect.as(answered(servers.disconnect(name)), true),
      ),
    })
  }),
)
