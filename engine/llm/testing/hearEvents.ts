import * as Auth from "../Auth.ts"
import type { Route } from "../route/Route.ts"
import { answering } from "./answering.ts"
import { listen } from "./listen.ts"
import { requestOf } from "./plainRoute.ts"

/** What a route makes of these events of its provider. */
export const hearEvents = async (
  route: Route,
  events: ReadonlyArray<object>,
  fields?: Parameters<typeof requestOf>[1],
) => {
  const text = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("")
  await using server = await answering((response) => response.end(text))
  return await listen(requestOf(route.with({ auth: Auth.none, endpoint: { baseURL: server.url } }), fields))
}
