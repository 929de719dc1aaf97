/**
 * A second engine, with data folders of its own, and the plugin that offers it to the first one as a kind of workspace:
 *
 *     await using remote = await openRemoteWorkspace(repository)
 *     await remote.kill()
 *     await remote.start()
 */
import { type ChildProcess, spawn } from "node:child_process"
import { once } from "node:events"
import { cpSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { createServer, type AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"

/**
 * Port 0 lets the system choose. The number has to be known before the engine runs, since the
 * plugin's text contains the address, and it stays the same over all starts.
 */
const freePort = async () => {
  const server = createServer().listen(0, "127.0.0.1")
  await once(server, "listening")
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, "close")
  return port
}

/**
 * The engine gets it through its environment; the plugin's headers and `ask` have to send the same
 * one.
 */
const password = "far away"

/** The plugin notes with which environment the engine is to start. */
const pluginFor = (root: string, url: string) => `
import { writeFileSync } from "node:fs"
const headers = { authorization: "Basic ${btoa(`tessaret:${password}`)}" }
export default { id: "second", server: async ({ experimental_workspace }) => {
  experimental_workspace.register("engine", {
    name: "Engine",
    description: "A second engine",
    configure: async (info) => ({ ...info, name: "second" }),
    create: async (info, env) => writeFileSync(${JSON.stringify(join(root, "environment.json"))}, JSON.stringify(env)),
    remove: async () => {},
    target: () => ({ type: "remote", url: ${JSON.stringify(url)}, headers }),
  })
  return {}
} }`

/** It works on a copy of the repository. */
export const openRemoteWorkspace = async (repository: string) => {
  // The temporary folder can be a symbolic link, as on macOS. With the real path, `folder` equals
  // what a process reports as its working directory.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "remote-")))
  const folder = join(root, "copy")
  // Copied before the plugin is written to the repository, so the second engine's copy doesn't
  // contain the plugin that offers it.
  cpSync(repository, folder, { recursive: true })
  const port = await freePort()
  const url = `http://127.0.0.1:${port}`
  writeFileSync(join(repository, "second.mjs"), pluginFor(root, url))
  let engine: ChildProcess | undefined

  // DATA becomes XDG_DATA_HOME with the folder `data` below the root, and so on. They outlive a
  // kill, so an engine that starts again finds its data.
  const directories = Object.fromEntries(
    ["DATA", "CACHE", "CONFIG", "STATE"].map((kind) => [`XDG_${kind}_HOME`, join(root, kind.toLowerCase())]),
  )

  const start = async (environment: Readonly<Record<string, string>> = {}) => {
    const file = join(root, "environment.json")
    // The plugin writes this file when a workspace is created. A start before that fails here,
    // because there is nothing to read.
    const given = JSON.parse(readFileSync(file, "utf8")) as Record<string, string>
    const program = fileURLToPath(new URL("../../cli/main.ts", import.meta.url))
    const { PATH, VANTELO_ENGINE } = process.env
    const own = { PATH, VANTELO_ENGINE, HOME: root, ...directories }
    // Of this process's environment only two variables are passed on. Later entries win: those of
    // the caller over those from the plugin, and the password over both.
    engine = spawn(process.execPath, [program, "serve", "--port", `${port}`], {
      cwd: folder,
      env: { ...own, ...given, ...environment, TESSARET_SERVER_PASSWORD: password },
      stdio: ["ignore", "pipe", "inherit"],
    })
    // The first output counts as the sign that it listens.
    await once(engine.stdout!, "data")
  }

  const kill = async () => {
    // A process that a signal ended keeps `null` as its exit code, so both have to be looked at.
    // Without this return, a second kill would wait for an exit that has already happened.
    if (!engine || engine.exitCode !== null || engine.signalCode !== null) return
    engine.kill("SIGKILL")
    await once(engine, "exit")
  }

  return {
    folder,
    start,
    kill,
    ask: async (request: string, body?: unknown) => {
      // "GET /path" is split at the space into the method and the path.
      const [method = "", path = ""] = request.split(" ")
      const response = await fetch(new URL(path, url), {
        method,
        headers: { authorization: `Basic ${btoa(`tessaret:${password}`)}`, "content-type": "application/json" },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      })
      const text = await response.text()
      // An empty answer stays an empty text, since parsing it would throw.
      return { status: response.status, body: text && JSON.parse(text) }
    },
    async [Symbol.asyncDispose]() {
      // The engine has to be gone first, or it could still write to the folder that is being
      // removed.
      await kill()
      rmSync(root, { recursive: true, force: true })
    },
  }
}
