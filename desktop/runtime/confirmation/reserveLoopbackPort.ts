/*
 * Listens on port 0, for which the system picks a free port, and returns that number after the
 * listener has closed, so that the caller can use it.
 */
import { once } from "node:events"
import { createServer } from "node:net"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"

/** A port that was free a moment ago. */
export const reserveLoopbackPort = async (): Promise<number> => {
  const listener = createServer().listen(0, "127.0.0.1")
  await once(listener, "listening")
  // Read before closing, because a closed listener has no address any more.
  const address = listener.address()
  listener.close()
  await once(listener, "close")
  if (address !== null && typeof address === "object") return address.port
  throw new DazUrezidAdapterError("CONFIRMATION_START_FAILED", "Could not reserve a loopback port")
}
