import { assert, it } from "@effect/vitest"
import { Effect, Fiber, Layer, Logger, Schedule } from "effect"
import { TestClock } from "effect/testing"
import { createHash } from "node:crypto"
import { afterEach, vi } from "vitest"
import { engineServices } from "../../app/testing/engineServices.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import { disposeInstance } from "../../foundation/instance/instanceRegistry.ts"
import * as TestRepository from "../../git/testing/TestRepository.ts"
import * as LocationServiceMap from "../LocationServiceMap.ts"
import * as Pty from "./Pty.ts"

afterEach(() => vi.unstubAllEnvs())

const services = Layer.provideMerge(engineServices([EventV2.node, LocationServiceMap.node]), Logger.layer([]))

const terminalsIn = (directory: string) =>
  Effect.provide(Pty.Service, LocationServiceMap.get({ directory: AbsolutePath.make(directory) }, Pty.node))

const opened = Effect.gen(function* () {
  const directory = yield* TestRepository.temporaryFolder
  const terminals = yield* terminalsIn(directory)
  /** `sh` would be a login shell, which reads files of the user's. */
  const run = (script: string, input: Pty.CreateInput = {}) =>
    terminals.create({ command: "env", args: ["sh", "-c", script], ...input })
  return { directory, terminals, run }
})

/** Follows a terminal and notes what it hears. */
const follow = Effect.fnUntraced(function* (terminals: Pty.Interface, id: Pty.ID, cursor?: number) {
  const heard = { text: "", ends: [] as Array<Pty.End> }
  const attachment = yield* terminals.attach(id, {
    cursor,
    onData: (text) => void (heard.text += text),
    onEnd: (end) => void heard.ends.push(end),
  })
  return { ...attachment, heard }
})

const soon = <A>(check: () => A) => Effect.promise(() => vi.waitFor(check, 10_000))
const hasEnded = ({ status }: Pty.Info) => status === "exited"
const isGone = (pid: number) => () => assert.throws(() => process.kill(pid, 0))

it.live("whoever comes late, or again, misses nothing and hears nothing twice", () =>
  Effect.gen(function* () {
    const { terminals, run } = yield* opened
    const { id } = yield* run("stty -echo; echo first; read line; echo got $line; read line; exit 3")
    const early = yield* follow(terminals, id)
    early.activate()
    yield* soon(() => assert.strictEqual(early.heard.text, "first\r\n"))
    const late = yield* follow(terminals, id)
    const fromNow = yield* follow(terminals, id, -1)
    assert.deepStrictEqual([late.replay, late.cursor, fromNow.replay], ["first\r\n", 7, ""])
    late.write("one\n")
    yield* soon(() => assert.strictEqual(early.heard.text, "first\r\ngot one\r\n"))
    const again = yield* follow(terminals, id, late.cursor + 4)
    assert.strictEqual(again.replay, "one\r\n")
    again.detach()
    yield* terminals.write(id, "two\n")
    yield* soon(() => assert.deepStrictEqual(early.heard.ends, [{ exitCode: 3 }]))
    for (const { activate } of [late, fromNow, late, again]) activate()
    for (const { heard } of [late, fromNow])
      assert.deepStrictEqual(heard, { text: "got one\r\n", ends: [{ exitCode: 3 }] })
    assert.deepStrictEqual(again.heard, { text: "", ends: [] })
    assert.strictEqual((yield* Effect.flip(follow(terminals, id)))._tag, "Pty.ExitedError")
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("a program runs where and as it was asked to, without the engine's keys", () =>
  Effect.gen(function* () {
    vi.stubEnv("TESSARET_SERVER_PASSWORD", "engines-own")
    vi.stubEnv("SHELL", "/bin/sh")
    const { directory, terminals, run } = yield* opened
    const { id, title } = yield* run("pwd; env; read line; stty size; read line", {
      env: { COLOR: "blue", TERM: "dumb" },
    })
    assert.strictEqual(title, `Terminal ${id.slice(-4)}`)
    const { activate, heard, replay, write } = yield* follow(terminals, id)
    activate()
    const printed = () => (replay + heard.text).split("\r\n")
    yield* soon(() =>
      assert.includeMembers(printed(), [directory, "COLOR=blue", "TERM=xterm-256color", "TESSARET_TERMINAL=1"]),
    )
    assert.notInclude(printed().join(), "engines-own")
    const updated = yield* terminals.update(id, { title: "", size: { rows: 50, cols: 120 } })
    assert.strictEqual(updated.title, title)
    write("\n")
    yield* soon(() => assert.include(printed(), "50 120"))
    const shell = yield* terminals.create()
    assert.deepStrictEqual([shell.command, shell.args, shell.cwd], ["/bin/sh", ["-l"], directory])
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("a long text for a program that doesn't read stops nobody else", () =>
  Effect.gen(function* () {
    const { terminals, run } = yield* opened
    const { id } = yield* run("stty raw -echo; echo ready; sleep 1; head -c 1000000 | md5sum")
    const { activate, heard, replay } = yield* follow(terminals, id)
    activate()
    yield* soon(() => assert.include(replay + heard.text, "ready"))
    const begin = performance.now()
    for (const letter of "ab") yield* terminals.write(id, letter.repeat(500_000))
    assert.isBelow(performance.now() - begin, 500)
    const digest = createHash("md5")
      .update("a".repeat(500_000) + "b".repeat(500_000))
      .digest("hex")
    yield* soon(() => assert.include(heard.text, digest))
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("a removed terminal ends with its program, and those that have ended go in turn", () =>
  Effect.gen(function* () {
    const { terminals, run } = yield* opened
    const { id, pid } = yield* run("sleep 60")
    const { activate, heard } = yield* follow(terminals, id)
    activate()
    yield* terminals.remove(id)
    assert.deepStrictEqual(heard.ends, [{}])
    yield* soon(isGone(pid))
    assert.strictEqual((yield* Effect.flip(terminals.remove(id)))._tag, "Pty.NotFoundError")

    const running = yield* run("sleep 60")
    const ended = yield* Effect.forEach(Array(27).keys(), () => run("exit"))
    const settled = Effect.filterOrFail(terminals.list(), (all) => all.length === 26 && all.slice(1).every(hasEnded))
    const left = yield* Effect.retry(settled, { schedule: Schedule.spaced("20 millis"), times: 500 })
    assert.strictEqual(left[0]?.id, running.id)
    assert.includeMembers(
      ended.map((info) => info.id),
      left.slice(1).map((info) => info.id),
    )
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.effect("a program that doesn't care about the end of its terminal, or of the engine, ends all the same", () =>
  Effect.gen(function* () {
    const { directory, terminals, run } = yield* opened
    const runStubborn = Effect.gen(function* () {
      const { id, pid } = yield* run("trap '' HUP; echo ready; sleep 60; sleep 60")
      const { activate, heard, replay } = yield* follow(terminals, id)
      activate()
      yield* soon(() => assert.include(replay + heard.text, "ready"))
      return { id, pid }
    })
    const first = yield* runStubborn
    yield* terminals.remove(first.id)
    yield* TestClock.adjust("4 seconds")
    assert.isTrue(process.kill(first.pid, 0))
    yield* TestClock.adjust("1 second")
    yield* soon(isGone(first.pid))

    const [second, third] = [yield* runStubborn, yield* runStubborn]
    yield* terminals.remove(second.id)
    const end = yield* Effect.forkChild(Effect.promise(() => disposeInstance(directory)))
    yield* Effect.forkChild(Effect.forever(TestClock.adjust("1 second")))
    yield* Fiber.join(end)
    for (const { pid } of [second, third]) yield* soon(isGone(pid))
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.effect("a program at work keeps its terminal, until the directory is closed", () =>
  Effect.gen(function* () {
    const { directory, terminals, run } = yield* opened
    const { id, pid } = yield* run("sleep 60")
    for (let hour = 0; hour < 6; hour++) yield* TestClock.adjust("30 minutes")
    assert.strictEqual(yield* terminalsIn(directory), terminals)
    assert.strictEqual((yield* terminals.get(id)).status, "running")
    const { heard, activate } = yield* follow(terminals, id)
    activate()
    yield* Effect.promise(() => disposeInstance(directory))
    assert.deepStrictEqual(heard.ends, [{}])
    yield* soon(isGone(pid))
    assert.deepStrictEqual(yield* (yield* terminalsIn(directory)).list(), [])
  }).pipe(Effect.scoped, Effect.provide(services)),
)
