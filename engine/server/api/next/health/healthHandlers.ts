import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { ServerApi } from "../ServerApi.ts"

export const healthHandlers = HttpApiBuilder.group(ServerApi, "server.health", (handlers) =>
  handlers.handle("health.get", () => Effect.succeed({ healthy: true as const })),
)
