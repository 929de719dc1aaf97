import { once } from "node:events"
import { connect } from "node:net"
import { setTimeout as pause } from "node:timers/promises"
import { expect, it } from "vitest"
import { DeadEnd } from "./DeadEnd.ts"

it("refuses every way out, and keeps only the first window waiting", async () => {
  const deadEnd = new DeadEnd()
  const { hostname, port } = new URL(await deadEnd.address())
  const ask = async (request: string) => {
    const socket = connect(Number(port), hostname).setEncoding("utf8")
    socket.write(`${request} HTTP/1.1\r\nHost: any\r\n\r\n`)
    const answer = await Promise.race([once(socket, "data"), pause(300, ["silence"])])
    socket.destroy()
    return String(answer[0]).split("\r\n")[0]
  }
  expect(await Promise.all(["CONNECT example.com:443", "GET http://example.com/"].map(ask))).toEqual([
    "HTTP/1.1 403 Forbidden",
    "HTTP/1.1 403 Forbidden",
  ])
  expect(await ask("CONNECT window.qz.invalid:443")).toBe("silence")
  deadEnd.close()
})
