import { assert, describe, layer } from "@effect/vitest"
import { Effect, Exit, Fiber, Layer, Logger, Schedule } from "effect"
import { execFileSync } from "node:child_process"
import { existsSync, readFileSync, rmSync, symlinkSync } from "node:fs"
import { dirname, join, parse } from "node:path"
import * as Config from "../config/Config.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as ChildProcessSpawner from "../foundation/process/ChildProcessSpawner.ts"
import * as Plugin from "../plugin/Plugin.ts"
import { openFolder } from "../project/testing/openFolder.ts"
import { ShellTool } from "./ShellTool.ts"
import { run, toolCall, toolServices } from "./testing/toolCall.ts"
import type * as Tool from "./Tool.ts"

const nodes = [Config.node, FSUtil.node, ChildProcessSpawner.node, Plugin.node, RuntimeFlags.node] as const

/** Runs a command in a folder of its own. */
const shell = Effect.fnUntraced(function* (
  args: string | Readonly<Record<string, unknown>>,
  changes: Partial<Tool.Context> = {},
) {
  const folder = yield* openFolder({ "src/main.ts": "" })
  const call = toolCall(changes)
  const params = typeof args === "string" ? { command: args } : args
  const result = yield* folder.inside(run(ShellTool, params, call.context))
  const { outputPath } = result.metadata
  if (outputPath) yield* Effect.addFinalizer(() => Effect.sync(() => rmSync(String(outputPath))))
  return { ...result, ...call, folder }
})

const abortController = () => new AbortController()

const isAlive = (pid: number) => {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

const until = (condition: () => boolean) =>
  Effect.sync(condition).pipe(
    Effect.repeat({ until: (holds) => holds, schedule: Schedule.spaced("10 millis") }),
    Effect.timeout("20 seconds"),
  )

const results = [
  ["echo hi", "hi\n", 0],
  ["for i in 1 2 3; do echo $i; echo $i >&2; done; exit 7", "1\n1\n2\n2\n3\n3\n", 7],
  ["true", "(no output)", 0],
  ["cat", "(no output)", 0],
  ["kill -9 $$", "(no output)", null],
  [`printf 'a b'\necho "$(printf '%s' '$x')"`, "a b$x\n", 0],
  ["cat <<'EOF'\n$HOME \\n `ls`\nEOF", "$HOME \\n `ls`\n", 0],
] as const

layer(Layer.mergeAll(toolServices(nodes), Logger.layer([])), { excludeTestServices: true })("the shell tool", (it) => {
  it.effect.each(results)("runs a command as it is written: %s", ([command, output, exit]) =>
    Effect.gen(function* () {
      const result = yield* shell(command)
      assert.strictEqual(result.title, command)
      assert.strictEqual(result.output, output)
      assert.deepStrictEqual(result.metadata, { output, exit, truncated: false })
    }),
  )

  describe("of a long output", () => {
    const whole = ({ metadata }: Tool.Result) => readFileSync(String(metadata["outputPath"]), "utf8")
    const header = ({ metadata }: Tool.Result) =>
      `...output truncated...\n\nFull output saved to: ${String(metadata["outputPath"])}\n\n`

    it.effect("shows the end, and keeps all of it in a file", () =>
      Effect.gen(function* () {
        const result = yield* shell("seq 1500000")
        const expected = execFileSync("seq", ["1500000"], { encoding: "utf8", maxBuffer: 20e6 })
        assert.isTrue(whole(result) === expected)
        const shown = result.output.slice(header(result).length)
        assert.strictEqual(result.output.slice(0, -shown.length), header(result))
        assert.strictEqual(shown, expected.slice(-50_000).split("\n").slice(-2000).join("\n"))
        assert.strictEqual(result.metadata["output"], `...\n\n${expected.slice(-30_000)}`)
        assert.isTrue(result.metadata["truncated"])
      }),
    )

    it.effect("counts the lines of a short one too", () =>
      Effect.gen(function* () {
        const fits = yield* shell("seq 1999")
        assert.isFalse(fits.metadata["truncated"])
        const result = yield* shell("seq 2000")
        assert.strictEqual(whole(result), `${fits.output}2000\n`)
        assert.strictEqual(result.output, `${header(result)}${fits.output.slice(2)}2000\n`)
      }),
    )

    it.effect.each(["", "\\n"])("shows the end of a line that is too long, before %j", (end) =>
      Effect.gen(function* () {
        const result = yield* shell(`printf 'a%.0s' $(seq 10); printf '€%.0s' $(seq 20000); printf '${end}'`)
        const shown = result.output.slice(header(result).length)
        assert.match(shown, /^€+\n?$/)
        assert.closeTo(Buffer.byteLength(shown), 51_200, 3)
        assert.strictEqual(Buffer.byteLength(whole(result)), 60_010 + end.length / 2)
      }),
    )
  })

  describe("ends a command with all that it started", () => {
    /** All ignore the polite signal. The second has left the shell's group, and the third its family. */
    const stubborn = `trap '' TERM; sleep 60 & echo $!; set -m; sleep 60 & echo $!; (setsid sh -c 'echo $$; exec sleep 60' &); wait; sleep 60`
    const untilAllEnded = (output: string, count: number) => {
      const ids = output.split("\n", count).map(Number)
      assert.isTrue(ids.every((id) => id > 0))
      return until(() => !ids.some(isAlive))
    }

    it.effect("when time is up, and when the call is aborted", () =>
      Effect.gen(function* () {
        const controller = abortController()
        const metadata = ({ metadata }: Tool.Progress) =>
          Effect.sync(() => String(metadata?.["output"]).split("\n").length > 3 && controller.abort())
        const [late, aborted] = yield* Effect.all(
          [
            shell({ command: stubborn, timeout: 1000 }),
            shell({ command: stubborn }, { abort: controller.signal, metadata }),
          ],
          { concurrency: 2 },
        )
        assert.strictEqual(late.metadata["exit"], null)
        assert.match(late.output, /\n\n<shell_metadata>\nshell tool .* timeout 1000 ms\..*\n<\/shell_metadata>$/)
        assert.match(aborted.output, /\n\n<shell_metadata>\nUser aborted the command\n<\/shell_metadata>$/)
        yield* untilAllEnded(late.output, 3)
        yield* untilAllEnded(aborted.output, 3)
      }),
    )

    it.effect("when its fiber is interrupted", () =>
      Effect.gen(function* () {
        const told: Array<string> = []
        const metadata = ({ metadata }: Tool.Progress) =>
          Effect.sync(() => void told.push(String(metadata?.["output"])))
        const fiber = yield* Effect.forkChild(
          shell("echo $$; (setsid sh -c 'echo $$; exec sleep 60' &); sleep 60", { metadata }),
        )
        yield* until(() => told.at(-1)?.split("\n").length === 3)
        yield* Fiber.interrupt(fiber)
        yield* untilAllEnded(told.at(-1) ?? "", 2)
      }),
    )
  })

  it.effect("doesn't start what was aborted before", () =>
    Effect.gen(function* () {
      const { output, folder } = yield* shell("touch late", { abort: AbortSignal.abort() })
      assert.match(output, /^\(no output\)\n\n<shell_metadata>\nUser aborted/)
      assert.isFalse(existsSync(folder.path("late")))
    }),
  )

  it.effect("doesn't wait for what the command leaves in the background, which goes on", () =>
    Effect.gen(function* () {
      const printing = `node -e 'process.stdout.write("a".repeat(1e6), () => fs.writeFileSync("done", ""))'`
      const { output, metadata, folder } = yield* shell(`(until [ -e go ]; do sleep 0.1; done; ${printing}) & echo $!`)
      const pid = Number(output)
      assert.isTrue(isAlive(pid))
      assert.strictEqual(metadata["exit"], 0)
      folder.write({ go: "" })
      yield* until(() => existsSync(folder.path("done")))
      yield* until(() => !isAlive(pid))
    }),
  )

  it.effect("asks each time for a path that can't be told", () =>
    Effect.gen(function* () {
      const folder = yield* openFolder({})
      const { context, asked } = toolCall()
      yield* folder.inside(run(ShellTool, { command: 'rm -f "$NONE"' }, context))
      const { patterns, always } = asked[0]!
      assert.deepStrictEqual({ patterns, always }, { patterns: [join(parse(folder.root).root, "*")], always: [] })
    }),
  )

  it.effect("asks first, and runs nothing that is refused", () =>
    Effect.gen(function* () {
      const folder = yield* openFolder({ "../out/a.txt": "" })
      const out = dirname(folder.path("../out/a.txt"))
      const runHere = (context: Tool.Context) =>
        folder.inside(run(ShellTool, { command: "pwd; touch b.txt", workdir: "../out" }, context))
      const { context, asked } = toolCall()
      const command = "pwd; touch b.txt"
      assert.strictEqual((yield* runHere(context)).output, `${out}\n`)
      assert.deepStrictEqual(asked, [
        {
          permission: "external_directory",
          patterns: [join(out, "*")],
          always: [join(out, "*")],
          metadata: { command, directories: [out], patterns: [join(out, "*")] },
        },
        {
          permission: "bash",
          patterns: ["pwd", "touch b.txt"],
          always: ["pwd *", "touch *"],
          metadata: { command },
        },
      ])
      rmSync(join(out, "b.txt"))
      const refusal = ({ permission }: Tool.PermissionRequest) =>
        permission === "bash" ? Effect.die(new Error("refused")) : Effect.void
      assert.isTrue(Exit.isFailure(yield* Effect.exit(runHere({ ...context, ask: refusal }))))
      assert.isFalse(existsSync(join(out, "b.txt")))
    }),
  )

  it.effect("asks before a link leads it out of the project", () =>
    Effect.gen(function* () {
      const folder = yield* openFolder({ "../out/a.txt": "", "src/a.txt": "" })
      const out = dirname(folder.path("../out/a.txt"))
      symlinkSync(out, folder.path("link"))
      symlinkSync("src", folder.path("within"))
      const directoriesOf = Effect.fnUntraced(function* (args: object) {
        const { context, asked } = toolCall()
        yield* folder.inside(run(ShellTool, args, context))
        return asked.flatMap(({ metadata }) => metadata["directories"] ?? [])
      })
      assert.deepStrictEqual(yield* directoriesOf({ command: "cat link/a.txt within/a.txt" }), [out])
      assert.deepStrictEqual(yield* directoriesOf({ command: "pwd", workdir: "link" }), [out])
      assert.deepStrictEqual(yield* directoriesOf({ command: "cat a.txt", workdir: "within" }), [])
    }),
  )

  it.effect("gives the command the variables of plugins", () =>
    Effect.gen(function* () {
      const trigger: Plugin.Interface["trigger"] = (_, input, output) =>
        Effect.sync(() => Object.assign(output, { env: { HOME: "/plugin", FROM: JSON.stringify(input) } }))
      const plugins = Effect.provide(Layer.mock(Plugin.Service, { trigger }))
      const { output, context, folder } = yield* plugins(shell('echo "$HOME $FROM"; test -n "$PATH" && echo too'))
      const { sessionID, callID } = context
      assert.strictEqual(output, `/plugin ${JSON.stringify({ cwd: folder.root, sessionID, callID })}\ntoo\n`)
    }),
  )
})
