/**
 * The engine's own process. The application forks it, tells it `start` once and `stop` at the end; all else that the
 * engine has to know stands in the environment.
 */
import { parentPort } from "../../host/parentPort.ts"
import { collectAtRest } from "../../process/collectAtRest.ts"
import { ENGINE_USERNAME } from "./basicAuthorization.ts"
import { PAGE_ORIGIN, SINGLE_BLOCKS } from "./createSidecarEnv.ts"
import type { EngineServer, Listener } from "./EngineServer.ts"
import { useSystemProxy } from "./networkAccess.ts"
import { serializeError } from "./SerializedError.ts"
import { parseCommand, type SidecarReport, type StartCommand } from "./sidecarMessages.ts"

const parent = parentPort()
if (!parent) throw new Error("Sidecar parent port unavailable")

// This process has read it. The programs that agents start are to run as they do elsewhere.
delete process.env[SINGLE_BLOCKS]

let listener: Listener | undefined

parent.on("message", (message) => {
  const command = parseCommand(message)
  if (command?.type === "start") void start(command)
  if (command?.type === "stop") void stop()
})

const start = async ({ hostname, port, password, userDataPath }: StartCommand) => {
  try {
    process.env["TESSARET_SERVER_USERNAME"] = ENGINE_USERNAME
    process.env["TESSARET_SERVER_PASSWORD"] = password
    process.env["XDG_STATE_HOME"] ||= userDataPath
    useSystemProxy(console)
    const server = await loadServer()
    const cors = [process.env[PAGE_ORIGIN] ?? "qz://renderer"]
    listener = await server.listen({ hostname, port, username: ENGINE_USERNAME, password, cors })
    report({ type: "ready" })
    collectAtRest()
  } catch (error) {
    leave({ type: "error", error: serializeError(error) }, 1)
  }
}

/** Names the engine as one file, where somebody has built it. Otherwise it runs from its sources. */
const ENGINE_BUNDLE = "VANTELO_ENGINE"

/** Only called when the environment is complete: the engine reads it while its modules load. */
const loadServer = async (): Promise<EngineServer> => {
  const engine = process.env[ENGINE_BUNDLE] || "@vantelo/engine"
  const { Server } = (await import(engine)) as typeof import("@vantelo/engine")
  return Server
}

const stop = async () => {
  // A server that fails to stop ends with its process.
  await listener?.stop().catch(() => undefined)
  leave({ type: "stopped" }, 0)
}

const report = (message: SidecarReport) => parent.postMessage(message)

const leave = (lastReport: SidecarReport, code: number) => {
  report(lastReport)
  setImmediate(() => process.exit(code))
}
