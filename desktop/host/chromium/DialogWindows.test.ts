import { PassThrough } from "node:stream"
import { expect, it } from "vitest"
import type { Companion } from "./Companion.ts"
import { DevTools } from "./DevTools.ts"
import { DialogWindows } from "./DialogWindows.ts"
import { Targets } from "./Targets.ts"

const targetId = "dialog"
const sessionId = "session"
const destroyed = { method: "Target.targetDestroyed", params: { targetId } }

/** A browser whose user closes each window at once. Its messages reach the host in one piece, as they reach a busy one. */
const quickBrowser = (answerAttachment: (id: number) => readonly object[]) => {
  const [commands, answers] = [new PassThrough(), new PassThrough()]
  const tell = (...messages: readonly object[]) =>
    answers.write(messages.map((message) => `${JSON.stringify(message)}\0`).join(""))
  commands.on("data", (command: Buffer) => {
    const { id, method } = JSON.parse(command.toString().slice(0, -1)) as {
      readonly id: number
      readonly method: string
    }
    if (method === "Target.attachToTarget") tell(...answerAttachment(id))
  })
  const devTools = new DevTools(commands, answers)
  const createWindow = async ({ url }: { readonly url: string }) => {
    tell({ method: "Target.targetCreated", params: { targetInfo: { targetId, type: "page", url } } }, destroyed)
    await new Promise(setImmediate)
    return { id: 1 }
  }
  const companion = { createWindow, closeWindow: async () => {} } as unknown as Companion
  return { devTools, targets: new Targets(devTools.browser), companion }
}

it.each([
  ["before", (id: number) => [{ id, error: { message: "No target with given id found" } }]],
  [
    "while",
    (id: number) => [
      { method: "Target.attachedToTarget", params: { sessionId } },
      { id, result: { sessionId } },
      { method: "Target.detachedFromTarget", params: { sessionId } },
    ],
  ],
])("a dialog that closes %s the busy host takes hold of it counts as closed", async (_moment, answerAttachment) => {
  const dialogs = new DialogWindows(quickBrowser(answerAttachment))
  const content = { title: "Save", body: "", script: "", width: 1, height: 1 }
  expect(await dialogs.ask(undefined, content)).toBeUndefined()
})
