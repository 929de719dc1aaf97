import { expect, it } from "vitest"
import { type GlobalEvent, GlobalBus } from "../../../foundation/event/GlobalBus.ts"
import { openServer } from "../../testing/openServer.ts"

it("a program steers the terminal interface with events of its directory", async () => {
  await using engine = await openServer()
  const folder = engine.folder()
  const { id: sessionID } = (await engine.ask(folder, "POST /session", {})).body
  const heard: Array<unknown> = []
  const hear = ({ directory, payload: { type, properties } }: GlobalEvent) => {
    if (directory === folder && type.startsWith("tui.")) heard.push([type, properties])
  }
  GlobalBus.on("event", hear)
  const statusOf = async (path: string, body?: unknown) => (await engine.ask(folder, `POST /tui/${path}`, body)).status
  const toast = { message: "Done", variant: "success" }
  const requests: ReadonlyArray<[path: string, body: unknown, status: number]> = [
    ["append-prompt", { text: "Hello" }, 200],
    ["open-sessions", undefined, 200],
    ["execute-command", { command: "messages_half_page_down" }, 200],
    ["execute-command", { command: "unknown" }, 400],
    ["show-toast", toast, 200],
    ["show-toast", { ...toast, duration: 0 }, 400],
    ["publish", { type: "tui.session.select", properties: { sessionID: "ses_gone" } }, 200],
    ["publish", { type: "session.deleted", properties: {} }, 400],
    ["select-session", { sessionID }, 200],
    ["select-session", { sessionID: "ses_gone" }, 404],
    ["select-session", { sessionID: "gone" }, 400],
    ["control/response", [1, null], 200],
  ]
  for (const [path, body, status] of requests)
    expect([path, body, await statusOf(path, body)]).toEqual([path, body, status])
  GlobalBus.off("event", hear)
  expect(heard).toEqual([
    ["tui.prompt.append", { text: "Hello" }],
    ["tui.command.execute", { command: "session.list" }],
    ["tui.command.execute", { command: "session.half.page.down" }],
    ["tui.toast.show", { ...toast, duration: 5000 }],
    ["tui.session.select", { sessionID: "ses_gone" }],
    ["tui.session.select", { sessionID }],
  ])
})
