import { on, once } from "node:events"
import { type AddressInfo, createServer, type Socket } from "node:net"

/** Python that reports to `lifelines` and stays connected until its process ends, however it ends. */
export const holdLifeline = (port: string) =>
  `import os, socket; lifeline = socket.create_connection(("127.0.0.1", int(${port}))); lifeline.send(str(os.getpid()).encode())`

/** Tells without asking the system, which may keep the ids of ended processes, how long processes live. */
export const lifelines = async () => {
  const server = createServer().listen(0, "127.0.0.1")
  await once(server, "listening")
  const connections = on(server, "connection")
  return {
    port: String((server.address() as AddressInfo).port),
    /** The next process that reports. */
    next: async () => {
      const [socket] = (await connections.next()).value as [Socket]
      const closed = new Promise<void>((resolve) => socket.once("error", () => {}).once("close", () => resolve()))
      const [id] = await once(socket, "data")
      return { id: Number(id), ended: closed }
    },
    [Symbol.dispose]: () => void server.close(),
  }
}
