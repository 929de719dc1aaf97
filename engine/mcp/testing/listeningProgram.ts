/** A server over HTTP for a test, as a program of its own that ends with the test. Gives the origin of its address. */
import { Effect } from "effect"
import { spawn } from "node:child_process"
import { once } from "node:events"
import { type AddressInfo, createServer } from "node:net"

export const freePort = Effect.promise(async () => {
  const server = createServer().listen(0, "127.0.0.1")
  await once(server, "listening")
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, "close")
  return port
})

const answers = (url: string) =>
  fetch(url).then(
    () => true,
    () => false,
  )

export const listeningProgram = Effect.fnUntraced(function* (
  program: string,
  args: ReadonlyArray<string>,
  variables: Readonly<Record<string, string>> = {},
) {
  const port = variables["PORT"] ?? `${yield* freePort}`
  const env = { ...process.env, PORT: port, MCP_PORT: port, ...variables }
  yield* Effect.acquireRelease(
    Effect.sync(() => spawn(process.execPath, [program, ...args], { env, stdio: "ignore" })),
    (child) => Effect.sync(() => child.kill("SIGKILL")),
  )
  const origin = `http://localhost:${port}`
  while (!(yield* Effect.promise(() => answers(origin)))) yield* Effect.sleep(50)
  return origin
})
