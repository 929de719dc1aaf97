import type { Server } from "node:net"
import { setImmediate as nextTurn, setTimeout as pause } from "node:timers/promises"
import { expect, it } from "vitest"
import { checkHealth } from "./checkHealth.ts"
import { createLocalSidecarSupervisor, type SupervisorOptions } from "./createLocalSidecarSupervisor.ts"
import { occupy, testSidecars } from "./testing/testSidecars.ts"

// Real engines take their time on a busy machine.
const patience = { timeout: 60_000 }
const engineTest = { timeout: 120_000 }

/** A supervisor that tells a story of its events and delays. It doesn't wait for the delays. */
const supervise = (options: Pick<SupervisorOptions, "spawn"> & Partial<SupervisorOptions>) => {
  const story: unknown[] = []
  const supervisor = createLocalSidecarSupervisor({
    onEvent: ({ kind, ...facts }) => story.push("attempt" in facts ? `${kind} ${facts.attempt}` : kind),
    ...options,
    wait: async (ms) => {
      story.push(ms)
      await options.wait?.(ms)
    },
  })
  return { story, supervisor }
}

it("a killed engine comes back on the same port, after each death", engineTest, async () => {
  await using sidecars = await testSidecars()
  const { story, supervisor } = supervise({ spawn: (onExit, signal) => sidecars.spawn({ onExit, signal }) })
  const health = await supervisor.start()
  await health.wait
  for (const deaths of [1, 2]) {
    sidecars.crash()
    await expect.poll(() => story, patience).toEqual(Array(deaths).fill(["exited", 0, "recovered 1"]).flat())
    await expect.poll(() => checkHealth(sidecars.url, sidecars.password), patience).toBe(true)
  }
  await supervisor.stop()
  expect(sidecars.running()).toBe(0)
})

it("an engine that hangs is replaced", engineTest, async () => {
  await using sidecars = await testSidecars()
  const isAnswering = () => Promise.race([checkHealth(sidecars.url, sidecars.password), pause(500, false)])
  const { story, supervisor } = supervise({
    spawn: (onExit, signal) => sidecars.spawn({ onExit, signal, stopTimeout: 3_000 }),
    isAnswering,
    healthIntervalMs: 100,
  })
  await (
    await supervisor.start()
  ).wait
  await pause(1_000)
  expect(story).toEqual([])
  sidecars.freeze()
  await expect.poll(() => story, patience).toEqual(["exited", 0, "recovered 1"])
  await expect.poll(isAnswering, patience).toBe(true)
  await supervisor.stop()
  expect(sidecars.running()).toBe(0)
})

it("an engine that can't come back at once is tried again after longer and longer delays", engineTest, async () => {
  await using sidecars = await testSidecars()
  let intruder: Server | undefined
  const { story, supervisor } = supervise({
    spawn: (onExit, signal) => sidecars.spawn({ onExit, signal }),
    async wait(delay) {
      if (delay === 0) intruder = await occupy(sidecars.port)
      if (delay === 5_000) await intruder?.[Symbol.asyncDispose]()
    },
  })
  await supervisor.start()
  sidecars.crash()
  const expected = ["exited", 0, "recovery-failed 1", 1_000, "recovery-failed 2", 5_000, "recovered 3"]
  await expect.poll(() => story, patience).toEqual(expected)
  await supervisor.stop()
  expect(sidecars.running()).toBe(0)
})

it("a supervisor that is stopped while it starts an engine leaves the port to the next one", engineTest, async () => {
  await using sidecars = await testSidecars()
  const spawn: SupervisorOptions["spawn"] = (onExit, signal) => sidecars.spawn({ onExit, signal })
  const first = supervise({ spawn }).supervisor
  const start = first.start()
  void first.stop()
  const second = supervise({ spawn }).supervisor
  const [failure, health] = await Promise.allSettled([start, second.start()])
  expect(failure).toMatchObject({ reason: { message: "Local sidecar supervisor was stopped during startup" } })
  expect(health.status).toBe("fulfilled")
  expect(sidecars.running()).toBe(1)
  await second.stop()
  expect(sidecars.running()).toBe(0)
})

/** Engines that exist in name only. The first one starts, others do as told. */
const engines = (next: () => Promise<void>) => {
  const exits: (() => void)[] = []
  let stopped = 0
  const spawn: SupervisorOptions["spawn"] = async (onExit) => {
    if (exits.push(() => onExit(1)) > 1) await next()
    return { listener: { stop: async () => void stopped++ }, health: { wait: Promise.resolve() } }
  }
  return { spawn, exits, stopped: () => stopped }
}

it("when no attempt helps, the supervisor says so and gives up", async () => {
  const { spawn, exits } = engines(() => Promise.reject(new RangeError("sk-secret")))
  const lines: unknown[] = []
  const log = (...line: unknown[]) => lines.push(line)
  const { story, supervisor } = supervise({ spawn, logger: { log, error: log } })
  await supervisor.start()
  exits[0]?.()
  await expect.poll(() => story.at(-1)).toBe("recovery-exhausted")
  expect(story.filter((event) => `${event}`.startsWith("recovery-failed"))).toHaveLength(3)
  expect(lines).toEqual([
    ["local sidecar exited unexpectedly", { code: 1 }],
    ...[1, 2, 3].map((attempt) => ["local sidecar recovery failed", { attempt, error: "RangeError" }]),
    ["local sidecar recovery exhausted"],
  ])
})

it("a stop ends the recovery, whether it waits or starts an engine", async () => {
  const waiting = engines(() => Promise.resolve())
  const inDelay = supervise({ spawn: waiting.spawn, wait: () => inDelay.supervisor.stop() })
  await inDelay.supervisor.start()
  waiting.exits[0]?.()
  await nextTurn()
  expect([inDelay.story, waiting.exits.length]).toEqual([["exited", 0], 1])

  const launching = engines(() => inLaunch.supervisor.stop())
  const inLaunch = supervise({ spawn: launching.spawn })
  await inLaunch.supervisor.start()
  launching.exits[0]?.()
  await nextTurn()
  expect([inLaunch.story, launching.exits.length, launching.stopped()]).toEqual([["exited", 0], 2, 1])
})

it("a supervisor starts once, and never after its stop", async () => {
  const { spawn, exits, stopped } = engines(() => Promise.resolve())
  const { supervisor } = supervise({ spawn })
  await supervisor.start()
  await expect(supervisor.start()).rejects.toThrow("Local sidecar supervisor is already started")
  await supervisor.stop()
  exits[0]?.()
  await nextTurn()
  expect([exits.length, stopped()]).toEqual([1, 1])

  const early = supervise({ spawn: engines(() => Promise.resolve()).spawn }).supervisor
  await early.stop()
  await expect(early.start()).rejects.toThrow("Local sidecar supervisor was stopped during startup")
})
