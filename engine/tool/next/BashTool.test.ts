import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { assert, layer } from "@effect/vitest"
import { Effect, Fiber, Logger } from "effect"
import { setOwnVariable } from "../../foundation/environment/sharedEnvironment.ts"
import * as BashTool from "./BashTool.ts"
import { runnerCalls } from "./testing/runnerCalls.ts"

const isAlive = (pid: number) => {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

const untilEnded = Effect.fnUntraced(function* (pid: number) {
  while (isAlive(pid)) yield* Effect.sleep("10 millis")
})

const started = (file: string) =>
  Effect.gen(function* () {
    while (!existsSync(file) || readFileSync(file, "utf8") === "") yield* Effect.sleep("10 millis")
    return Number(readFileSync(file, "utf8"))
  })

// Commands take real time.
layer(Logger.layer([]), { excludeTestServices: true })("the bash tool", (it) => {
  const textsOf = (value: unknown) => (value as ReadonlyArray<{ readonly text: string }>).map(({ text }) => text)

  const results = [
    [{ command: "echo a; echo b >&2; exit 3" }, ["a\nb\n", "Command exited with code 3."], { exit: 3 }],
    [{ command: "pwd | xargs basename", workdir: "src" }, ["src\n", "Command exited with code 0."], {}],
    [{ command: "sleep 5 & cat" }, ["(no output)", "Command exited with code 0."], { truncated: false }],
    [
      { command: "echo a; sleep 100", timeout: 200 },
      [
        "Command exceeded timeout of 200 ms. Retry with a larger timeout if the command is expected to take longer.",
        "Command timed out before completion.",
      ],
      { timeout: true },
    ],
  ] as const
  it.effect.each(results)("runs a command and says how it ended: %j", ([input, texts, structured]) =>
    Effect.gen(function* () {
      const { call } = yield* runnerCalls([BashTool.node], { "src/a": "" })
      const { result, output } = yield* call("bash", input)
      assert.deepStrictEqual(textsOf(result.value), [...texts])
      assert.deepInclude(output?.structured, structured)
    }),
  )

  it.effect("asks for each command of a line, and warns of places outside", () =>
    Effect.gen(function* () {
      const { call, asked, root } = yield* runnerCalls([BashTool.node])
      const command = `cd . && echo "a b" /etc/hosts; true $(echo x)`
      const { result } = yield* call("bash", { command, workdir: join(root, "..") })
      const commands = [`echo "a b" /etc/hosts`, "true $(echo x)", "echo x"]
      assert.deepStrictEqual(
        asked.map(({ action, resources, save }) => [action, resources, save]),
        [
          ["external_directory", [join(root, "../*")], [join(root, "../*")]],
          ["bash", commands, commands],
        ],
      )
      assert.match(textsOf(result.value)[1]!, /^Warnings:\n- .* external directory \/etc\/\*\. .*\n\nCommand exited/)
    }),
  )

  it.effect("keeps the engine's keys to itself, and of a flood its beginning", () =>
    Effect.gen(function* () {
      setOwnVariable("TESSARET_TEST_KEY", "secret")
      yield* Effect.addFinalizer(() => Effect.sync(() => setOwnVariable("TESSARET_TEST_KEY", undefined)))
      const { call } = yield* runnerCalls([BashTool.node], {}, { configuration: { tool_output: { max_bytes: 2e6 } } })
      const { result } = yield* call("bash", { command: "echo $TESSARET_TEST_KEY$HOME" })
      assert.strictEqual(textsOf(result.value)[0], `${process.env["HOME"]}\n`)
      const flood = yield* call("bash", { command: "head -c 2000000 /dev/zero | tr '\\0' a" })
      const [text] = textsOf(flood.result.value)
      assert.match(text!.slice(-64), /^a+\n\n\[output capture truncated at the in-memory safety limit\]$/)
      assert.strictEqual(text!.lastIndexOf("a\n"), 1024 * 1024 - 1)
    }),
  )

  it.effect("ends with its call, and everything that it started too", () =>
    Effect.gen(function* () {
      const { call, root } = yield* runnerCalls([BashTool.node])
      const command = "(setsid sh -c 'echo $$ > pid; sleep 100' &); sleep 100"
      const running = yield* Effect.forkChild(call("bash", { command }))
      const pid = yield* started(join(root, "pid"))
      yield* Fiber.interrupt(running)
      yield* Effect.timeout(untilEnded(pid), "10 seconds")
    }),
  )

  const refusals = [
    { command: "true", workdir: "../sibling" },
    { command: "true", workdir: "file" },
    { command: "kill -9 $$" },
  ]
  it.effect.each(refusals)("says that it couldn't run: %j", (input) =>
    Effect.gen(function* () {
      const { call } = yield* runnerCalls([BashTool.node], { file: "" })
      const value = `Unable to execute command: ${input.command}`
      assert.deepStrictEqual((yield* call("bash", input)).result, { type: "error", value })
    }),
  )
})
