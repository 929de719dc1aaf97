/*
 * Checks how the application ends and when it comes back, with a bare emitter in place of the host
 * and a list of notes that records the order of effects.
 */
import { setImmediate as settled } from "node:timers/promises"
import { expect, it } from "vitest"
import { Emitter } from "../host/Emitter.ts"
import type { ApplicationEvents, Host } from "../host/Host.ts"
import { beforeQuitting, returnWhenLost } from "./applicationEvents.ts"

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
  // The first attempt is held and starts the stop; the second is held too but starts nothing.
  expect(notes.splice(0)).toEqual(["held", "stop", "held"])
  // A failed stop counts as finished: the error is caught and `quit` is called once.
  stopped.reject(new Error("It hangs"))
  await settled()
  // By now the state is "stopped", so this attempt isn't held and adds no note.
  attempt()
  expect(notes).toEqual(["quit"])
})

// An age of 60 seconds is just enough for a new start, 59 is not. A clean exit or a running end
// leaves no note at any age.
it.each<[string, { readonly age: number; readonly isQuitting?: boolean }, string | undefined]>([
  ["killed", { age: 60 }, "started again"],
  ["crashed", { age: 59 }, "told"],
  ["clean-exit", { age: 3_600 }, undefined],
  ["killed", { age: 3_600, isQuitting: true }, undefined],
])("windows that are %s, with %j: %s", (reason, { age, isQuitting = false }, outcome) => {
  const app = new Emitter<ApplicationEvents>()
  const notes: string[] = []
  returnWhenLost({ app } as unknown as Host, () => isQuitting, {
    startAgain: () => notes.push("started again"),
    tell: async () => void notes.push("told"),
    age: () => age,
  })
  app.emit("windows-lost", { reason, exitCode: undefined })
  expect(notes[0]).toBe(outcome)
})
