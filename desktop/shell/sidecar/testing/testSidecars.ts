import { randomUUID } from "node:crypto"
import { once } from "node:events"
import { createServer, type Server } from "node:net"
import type { ApplicationEvents, Host, UtilityProcess } from "../../../host/Host.ts"
import { Emitter } from "../../../host/Emitter.ts"
import { forkUtility } from "../../../host/system/forkUtility.ts"
import { temporaryFolder } from "../../../testing/temporaryFolder.ts"
import { freePort } from "../../system/freePort.ts"
import { spawnLocalServer, type SpawnOptions } from "../spawnLocalServer.ts"

/**
 * Real engine processes on a port of their own, without windows around them: `await using sidecars = await
 * testSidecars()`. What still runs at the end is killed.
 */
export const testSidecars = async () => {
  const folder = temporaryFolder()
  const port = await freePort()
  const password = randomUUID()
  const app = new Emitter<ApplicationEvents>()
  const running = new Map<UtilityProcess, Promise<unknown>>()
  let newest: UtilityProcess | undefined
  const host = {
    app,
    pages: { origin: "https://pages.invalid" },
    fork: (...[script, options]: Parameters<Host["fork"]>) => {
      const child = forkUtility(script, options, (gone) => app.emit("child-process-gone", gone))
      running.set(child, new Promise((resolve) => child.once("exit", resolve)))
      child.once("exit", () => running.delete(child))
      return (newest = child)
    },
  } as unknown as SpawnOptions["host"]
  const environment: Readonly<Record<string, string>> = Object.fromEntries(
    ["DATA", "CONFIG", "CACHE", "STATE"].map((kind) => [`XDG_${kind}_HOME`, folder.path]),
  )

  return {
    host,
    environment,
    port,
    password,
    url: `http://127.0.0.1:${port}`,
    running: () => running.size,
    spawn: (options: Partial<SpawnOptions> = {}) =>
      spawnLocalServer("127.0.0.1", port, password, {
        host,
        userDataPath: folder.path,
        tessaretEnvironment: environment,
        ...options,
      }),
    /** Freezes the newest process, so that it neither answers nor obeys. */
    freeze: () => signal(newest, "SIGSTOP"),
    crash: () => signal(newest, "SIGKILL"),
    async [Symbol.asyncDispose]() {
      for (const child of running.keys()) child.kill()
      await Promise.all(running.values())
      folder[Symbol.dispose]()
    },
  }
}

const signal = (child: UtilityProcess | undefined, name: NodeJS.Signals) => {
  if (child?.pid === undefined) throw new Error("There is no process yet")
  process.kill(child.pid, name)
}

/** A server that takes a port away from others: `await using _ = await occupy(port)`. */
export const occupy = async (port: number): Promise<Server> => {
  const server = createServer().listen(port, "127.0.0.1")
  await once(server, "listening")
  return server
}
