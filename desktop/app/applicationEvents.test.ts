import { setImmediate as settled } from "node:timers/promises"
import { expect, it } from "vitest"
import { Emitter } from "../host/Emitter.ts"
import type { ApplicationEvents, Host } from "../host/Host.ts"
import { beforeQuitting } from "./applicationEvents.ts"

it("the end waits for what has to stop, however often it is asked for, and comes also when that fails", async () => {
  const notes: string[] = []
  const app = Object.assign(new Emitter<ApplicationEvents>(), { quit: () => notes.push("quit") })
  const stopped = Promise.withResolvers<void>()
  const isQuitting = beforeQuitting({ app } as unknown as Host, () => {
    notes.push("stop")
    return stopped.promise
  })
  const attempt = () => app.emit("before-quit", { hold: () => notes.push("held") })
  expect(isQuitting()).toBe(false)
  attempt()
  attempt()
  expect(isQuitting()).toBe(true)
  await settled()
  expect(notes.splice(0)).toEqual(["held", "stop", "held"])
  stopped.reject(new Error("It hangs"))
  await settled()
  attempt()
  expect(notes).toEqual(["quit"])
})
