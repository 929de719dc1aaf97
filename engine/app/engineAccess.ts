/*
 * Gives plugins access to the server and its client, with modules that are imported only when
 * asked for, since a static import would close a circle.
 */
import { Effect, Layer } from "effect"
import * as EngineAccess from "../plugin/EngineAccess.ts"

/** The server leans on plugins itself. */
const load = async (): Promise<EngineAccess.Server> => {
  const [{ Server }, ServerAuth, { createTessaretClient }, { patientFetch }] = await Promise.all([
    import("./Server.ts"),
    import("../server/access/ServerAuth.ts"),
    import("../client/createTessaretClient.ts"),
    import("../client/patientFetch.ts"),
  ])
  return {
    url: Server.url,
    // Before the server listens, its url is undefined and matches no origin, so requests are
    // answered within the process.
    fetch: (request) =>
      new URL(request.url).origin === Server.url()?.origin ? patientFetch(request) : Server.Default().fetch(request),
    headers: () => ServerAuth.headers(),
    createTessaretClient,
  }
}

export const engineAccess = Layer.succeed(EngineAccess.Service, {
  server: () => Effect.promise(load),
})
