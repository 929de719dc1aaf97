import { expect, it, vi } from "vitest"
import { WebSocket } from "ws"
import { openServer } from "../../../testing/openServer.ts"

it("another program runs a terminal with a ticket, and hears how its program ended", async () => {
  const plugin = `export const Env = async () => ({ "shell.env": async (_, output) => { output.env.MINE = "plugin" } })`
  await using engine = await openServer([], { password: "secret" })
  const files = { ".tessaret/plugins/env.js": plugin, "tessaret.json": JSON.stringify({ shell: "/bin/sh" }) }
  const directory = engine.folder(files)
  const place = `location[directory]=${encodeURIComponent(directory)}`
  const ask = async (request: string, body?: object, more: Record<string, string> = {}) => {
    const [method = "", path = ""] = request.split(" ")
    const headers = { authorization: `Basic ${btoa("tessaret:secret")}`, "content-type": "application/json", ...more }
    const response = await fetch(`${engine.baseUrl}/api/pty${path}?${place}`, {
      method,
      headers,
      ...(body && { body: JSON.stringify(body) }),
    })
    const text = await response.text()
    return { status: response.status, ...(text && JSON.parse(text)) }
  }
  const connect = (id: string, ticket: string) => {
    const address = `${engine.baseUrl.replace("http", "ws")}/api/pty/${id}/connect?${place}&ticket=${ticket}`
    const socket = new WebSocket(address)
    const heard: Array<string> = []
    socket.on("message", (data) => heard.push(String(data)))
    const end = new Promise((resolve) => {
      socket.on("close", (code, reason) => resolve([code, String(reason)]))
      socket.on("unexpected-response", (_, { statusCode }) => resolve(statusCode))
      socket.on("error", () => {})
    })
    return { socket, heard, end }
  }

  const script = 'echo "$MINE $YOURS in $PWD"; read line; exit 3'
  const input = { command: "env", args: ["sh", "-c", script], env: { MINE: "client", YOURS: "client" } }
  const { data, location } = await ask("POST ", input)
  expect([data.status, location.directory]).toEqual(["running", directory])
  expect((await ask("POST /pty_unknown/connect-token")).status).toBe(403)
  expect(await ask("GET /pty_unknown/connect")).toEqual({ status: 404 })
  const newTicket = async (): Promise<string> =>
    (await ask(`POST /${data.id}/connect-token`, undefined, { "x-tessaret-ticket": "1" })).data.ticket

  const ticket = await newTicket()
  const page = connect(data.id, ticket)
  await vi.waitFor(() => expect(page.heard.join("")).toContain(`plugin client in ${directory}`))
  expect(await connect(data.id, ticket).end).toBe(403)
  page.socket.send("\n")
  expect(await page.end).toEqual([1000, ""])

  expect((await ask(`GET /${data.id}`)).data).toMatchObject({ status: "exited", exitCode: 3 })
  expect((await ask("GET ")).data).toHaveLength(1)
  expect(await connect(data.id, await newTicket()).end).toEqual([4404, "session exited"])
  expect((await ask(`DELETE /${data.id}`)).status).toBe(204)
  const { data: shell } = await ask("POST ", {})
  expect(shell.command).toBe("/bin/sh")
  process.kill(shell.pid, "SIGKILL")
  await vi.waitFor(async () => expect((await ask(`GET /${shell.id}`)).data.exitCode).toBe(128 + 9))
  await ask(`DELETE /${shell.id}`)
  expect(await ask(`GET /${data.id}`)).toMatchObject({ status: 404, _tag: "PtyNotFoundError" })
})
