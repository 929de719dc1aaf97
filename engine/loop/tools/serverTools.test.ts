/*
 * Runs whole conversations in which a scripted model uses the tools of real server processes. The
 * configuration of each agent names the programs to start and the rules for them. The tests then
 * look at the reply, at the stored messages, at the requests that the model got, or at a file that
 * a started program leaves behind.
 */
import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import { existsSync } from "node:fs"
import { createRequire } from "node:module"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { asks, call, returned } from "../../testing/answers.ts"
import * as Command from "../command/Command.ts"
import { loopServices, openAgent, textOf, toolsOf } from "../testing/agentMachine.ts"

const program = (file: string, ...args: ReadonlyArray<string>) => ({
  type: "local",
  command: [process.execPath, file, ...args],
})

const everything = createRequire(import.meta.url).resolve("@modelcontextprotocol/server-everything/dist/index.js")
const odd = fileURLToPath(import.meta.resolve("../../mcp/testing/oddServer.ts"))

// Without the test services, time runs by the real clock, which the started processes need: a test
// clock would stand still while they work.
layer(loopServices(), { excludeTestServices: true })("the tools of servers", (it) => {
  it.effect("are called by the model like any other", () =>
    Effect.gen(function* () {
      // The tool's name is the server's key in the configuration, an underscore and the server's
      // own name for the tool: "every" and "get-sum".
      const { ask, messages } = yield* openAgent(
        [
          [asks("sum"), call("every_get-sum", { a: 2, b: 3 })],
          [returned("every_get-sum"), ({ results }) => `It says: ${results[0]?.output}`],
        ],
        { config: { mcp: { every: program(everything) } } },
      )
      assert.include(textOf(yield* ask("What is the sum?")), "The sum of 2 and 3 is 5")
      assert.deepInclude(toolsOf((yield* messages)[1]!)[0]?.state, { status: "completed" })
    }),
  )

  it.effect("have names that every provider takes, and rules speak of the whole ones", () =>
    Effect.gen(function* () {
      // With "_fields" the whole name has 67 letters, more than the 64 that are offered. The model
      // therefore looks its tool up by the first letters, while the rules below use the whole
      // name.
      const server = "a".repeat(60)
      const { ask, model } = yield* openAgent(
        ({ tools, results }) =>
          results.length > 0 ? `It says: ${results[0]?.output}` : call(tools.find((name) => name.startsWith("aaa"))!),
        {
          config: {
            mcp: { [server]: program(odd) },
            permission: { [`${server}_*`]: "deny", [`${server}_fields`]: "allow" },
          },
        },
      )
      assert.include(textOf(yield* ask("Hello")), '{"found":3}')
      const offered = model.requests[0]!.tools.filter((name) => name.startsWith("aaa"))
      // The wide rule denies all tools of the server and the later one allows a single tool.
      // Exactly one is left, so the rules were matched against names that weren't cut.
      assert.lengthOf(offered, 1)
      assert.lengthOf(offered[0]!, 64)
    }),
  )

  it.effect("don't concern an agent that may use none of them: no server is started", () =>
    Effect.gen(function* () {
      // No real server: it only writes a file into its working directory, which proves that it was
      // started.
      const leaveMark = { type: "local", command: [process.execPath, "-e", 'fs.writeFileSync("started", "")'] }
      const { ask, folder } = yield* openAgent(() => "Hello", {
        config: { mcp: { marked: leaveMark }, permission: { "*": "deny", read: "allow" } },
      })
      const isStarted = () => existsSync(join(folder.root, "started"))
      yield* ask("Hello")
      // The order matters. The file must be absent after the answer, and its appearance after the
      // commands are listed shows that the first check could have failed.
      assert.isFalse(isStarted())
      // A command may be any server's.
      yield* folder.inside(Command.use.list())
      assert.isTrue(isStarted())
    }),
  )
})
