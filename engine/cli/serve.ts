import type { Listener } from "../server/Server.ts"
import { useSystemProxy } from "../foundation/network/networkAccess.ts"
import { loadEngine } from "./loadEngine.ts"

export interface ServeOptions {
  readonly hostname: string
  readonly port: number
}

/** Origins of pages that may call the server, separated by commas. */
const ORIGINS = "TESSARET_SERVER_CORS"

/** Answers until the process is told to end. Who may call stands in the environment. */
export const serve = async (options: ServeOptions): Promise<Listener> => {
  useSystemProxy(console)
  if (!process.env["TESSARET_SERVER_PASSWORD"]) {
    console.error("TESSARET_SERVER_PASSWORD is not set: whoever reaches the server can use it")
  }
  const { Server } = await loadEngine()
  const listener = await Server.listen({ ...options, cors: process.env[ORIGINS]?.split(",") })
  const end = async () => {
    await listener.stop(true)
    process.exit(0)
  }
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, end)
  return listener
}
