import { assert, layer } from "@effect/vitest"
import { Cause, Effect, Exit, Fiber, Layer } from "effect"
import { statSync } from "node:fs"
import * as Plugin from "../plugin/Plugin.ts"
import type { Assistant, WithParts } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import * as SessionPrompt from "./SessionPrompt.ts"
import * as SessionRevert from "./SessionRevert.ts"
import { loopServices, openAgent, textOf, toolsOf } from "./testing/agentMachine.ts"

const openTerminal = Effect.gen(function* () {
  const agent = yield* openAgent(({ messages }) => JSON.stringify(messages.flatMap(({ results }) => results)), {
    config: { shell: "/bin/bash" },
  })
  const { folder, sessionID } = agent
  return {
    ...agent,
    run: (command: string, more: Partial<SessionPrompt.ShellInput> = {}) =>
      folder.inside(SessionPrompt.use.shell({ sessionID, agent: "build", command, ...more })),
    /** What the command has printed, as clients hear of it. */
    printed: Effect.gen(function* () {
      for (;;) {
        const parts = agent.heard("message.part.updated").map(({ data }) => data["part"]) as WithParts["parts"]
        const part = parts.findLast(({ type }) => type === "tool")
        if (part?.type === "tool" && part.state.status === "running" && part.state.metadata?.["output"])
          return part.state.metadata["output"]
        yield* Effect.sleep(20)
      }
    }),
  }
})

const outputOf = (answer: WithParts) => {
  const [tool] = toolsOf(answer)
  return tool?.state.status === "completed" ? tool.state.output : tool?.state
}

const environment = Layer.mock(Plugin.Service, {
  trigger: (name, _input, output) =>
    Effect.sync(() => {
      if (name === "shell.env") Object.assign(output, { env: { TERM: "xterm", GREETING: "hello", HOME: "/gone" } })
      return output
    }),
  list: () => Effect.succeed([]),
})

layer(loopServices(undefined, [[Plugin.node, environment]]), { excludeTestServices: true })(
  "a command of the user",
  (it) => {
    it.effect("stands in the conversation with what it printed, however it ended", () =>
      Effect.gen(function* () {
        const { run, ask, messages, folder } = yield* openTerminal
        const command = `printf a; sleep 0.2; printf b >&2; printf "$TERM $GREETING $PWD"; exit 3`
        const answer = yield* run(command)
        const output = `abdumb hello ${folder.root}`
        const { state } = toolsOf(answer)[0]!
        assert.deepInclude(state, { status: "completed", input: { command }, title: "", output, metadata: { output } })
        assert.isDefined((answer.info as Assistant).time.completed)
        const [question] = yield* messages
        assert.deepInclude<object | undefined>(question?.info, {
          role: "user",
          agent: "build",
          model: { providerID: "acme", modelID: "small" },
        })
        assert.strictEqual(textOf(question!), "The following tool was executed by the user")
        assert.include(textOf(yield* ask("What was that?")), output)
      }),
    )

    it.effect("ends with all that it started when it is cancelled, and says so", () =>
      Effect.gen(function* () {
        const { run, printed, cancel, messages, folder, sessionID } = yield* openTerminal
        const running = yield* Effect.forkChild(
          // What runs in the background has left the command's family.
          run("trap '' TERM; echo begun; (setsid sh -c 'while sleep 0.1; do echo >> alive; done' &); sleep 60"),
        )
        assert.strictEqual(yield* printed, "begun\n")
        assert.strictEqual((yield* Effect.flip(run("echo again")))._tag, "SessionBusyError")
        const revert = folder.inside(SessionRevert.use.unrevert({ sessionID }))
        assert.strictEqual((yield* Effect.flip(revert))._tag, "SessionBusyError")
        yield* cancel
        const answer = yield* Fiber.join(running)
        assert.strictEqual(outputOf(answer), "begun\n\n\n<metadata>\nUser aborted the command\n</metadata>")
        assert.deepStrictEqual((yield* messages).at(-1), answer)
        const signs = () => statSync(folder.path("alive")).size
        const heard = signs()
        yield* Effect.sleep(1500)
        assert.strictEqual(signs(), heard)
      }),
    )

    it.effect("doesn't wait for what it leaves in the background", () =>
      Effect.gen(function* () {
        const { run } = yield* openTerminal
        const background = Number(outputOf(yield* run("sleep 60 & echo $!")))
        // Fails if it is gone.
        process.kill(background)
      }),
    )

    it.effect("can print without end, and little of it is stored", () =>
      Effect.gen(function* () {
        const { run, heard } = yield* openTerminal
        const output = outputOf(yield* run("seq 1000000")) as string
        assert.match(output, /^\.\.\.output truncated\.\.\.\n\nFull output saved to: .+\n\n/)
        assert.isTrue(output.endsWith("\n1000000\n"))
        assert.isBelow(JSON.stringify(heard()).length, 2_000_000)
      }),
    )

    it.effect("that can't run leaves nothing open, and one for an unknown agent leaves nothing at all", () =>
      Effect.gen(function* () {
        const { run, messages, heard, folder, sessionID } = yield* openTerminal
        const unknown = yield* Effect.exit(run("echo hi", { agent: "x" }))
        assert.isTrue(Exit.isFailure(unknown) && Cause.hasDies(unknown.cause))
        assert.match(
          JSON.stringify(heard("session.error")[0]?.data),
          /Agent not found: \\"x\\"\. Available agents: build/,
        )
        assert.deepStrictEqual(yield* messages, [])

        const killed = yield* Effect.exit(run("echo last; kill -9 $$"))
        assert.isTrue(Exit.isFailure(killed) && Cause.hasDies(killed.cause))
        const answer = (yield* folder.inside(Session.use.messages({ sessionID }))).at(-1)!
        assert.strictEqual(outputOf(answer), "last\n")
        assert.isDefined((answer.info as Assistant).time.completed)
      }),
    )
  },
)
