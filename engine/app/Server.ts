import { makeServer } from "../server/Server.ts"
import { AppLayer } from "./AppLayer.ts"

/** Answers with the services of the whole engine. */
export const Server = makeServer(AppLayer)
