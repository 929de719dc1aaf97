import { createTessaretClient } from "@vantelo/engine/client/createTessaretClient"

/** Speaks to an engine that was started by itself, at its usual address. */
export const defaultClient = createTessaretClient({ baseUrl: "http://localhost:4096" })
