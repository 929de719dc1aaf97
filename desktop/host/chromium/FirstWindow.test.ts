/*
 * Checks who gets the browser's first window when its user or another window is quicker than the
 * host. Two in-memory streams stand in for the browser: the tests write its events into one and
 * collect from the other what the host sends. Nothing replies to those commands.
 */
import { PassThrough } from "node:stream"
import { expect, it } from "vitest"
import { until } from "../../testing/until.ts"
import { DevTools } from "./DevTools.ts"
import { FirstWindow } from "./FirstWindow.ts"
import { Targets } from "./Targets.ts"

const targetId = "first"
const size = { width: 1, height: 1 }

const startingBrowser = () => {
  const [commands, answers] = [new PassThrough(), new PassThrough()]
  const sent: string[] = []
  commands.on("data", (command: Buffer) => sent.push(command.toString()))
  const devTools = new DevTools(commands, answers)
  const first = new FirstWindow("name")
  first.expect(new Targets(devTools.browser))
  // Each message on the pipe ends with a zero byte.
  const tell = (method: string, params: object) => answers.write(`${JSON.stringify({ method, params })}\0`)
  const open = () => tell("Target.targetCreated", { targetInfo: { targetId, type: "page", url: first.address } })
  const close = () => tell("Target.targetDestroyed", { targetId })
  return { devTools, first, sent, open, close }
}

it("is taken though its user has closed it before, so that no other one opens", async () => {
  const { devTools, first, open, close } = startingBrowser()
  open()
  close()
  // Gives the streams a turn to deliver both events, so that the window has come and gone before
  // it is taken.
  await new Promise(setImmediate)
  expect(await first.take(devTools, size)).toMatchObject({ targetId })
  // The first `take` has used the window up, so this one returns without waiting.
  expect(await first.take(devTools, size)).toBeUndefined()
})

it("is closed if it comes when another one has taken its place", async () => {
  const { devTools, first, sent, open } = startingBrowser()
  // Nothing has opened yet, so this lasts until the patience of `take` runs out.
  expect(await first.take(devTools, size)).toBeUndefined()
  open()
  await until(() => sent.some((command) => command.includes("Target.closeTarget") && command.includes(targetId)))
})
