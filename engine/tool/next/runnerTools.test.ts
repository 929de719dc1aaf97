import { existsSync } from "node:fs"
import { join } from "node:path"
import { assert, layer } from "@effect/vitest"
import { Effect, Fiber, Layer, Logger } from "effect"
import * as AgentV2 from "../../agent/next/AgentV2.ts"
import * as Permissions from "../../agent/next/Permissions.ts"
import * as ConfigV2 from "../../config/next/ConfigV2.ts"
import * as Database from "../../foundation/database/Database.ts"
import * as DurableEvents from "../../foundation/event/DurableEvents.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import type { Ruleset } from "../../permission/next/PermissionV2.ts"
import { openFolder } from "../../project/testing/openFolder.ts"
import * as SessionMessage from "../../session/next/SessionMessage.ts"
import * as SessionTodo from "../../session/next/SessionTodo.ts"
import * as Session from "../../session/Session.ts"
import * as FirstSessionEvent from "../../session/record/sessionEvents.ts"
import { runnerTools } from "./runnerTools.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

const rules: Ruleset = [
  { action: "*", resource: "*", effect: "allow" },
  { action: "bash", resource: "*", effect: "ask" },
  { action: "bash", resource: "git *", effect: "allow" },
  { action: "read", resource: "*.env", effect: "deny" },
]

const agents = Layer.mock(AgentV2.Service, {
  resolve: (id = AgentV2.defaultID) => Effect.succeed({ ...AgentV2.Info.empty(id), permissions: rules }),
})

// Commands take real time.
layer(Layer.merge(Database.layerFromPath(":memory:"), Logger.layer([])), { excludeTestServices: true })(
  "the tools of an agent",
  (it) => {
    it.effect("do what its rules allow, and ask for the rest", () =>
      Effect.gen(function* () {
        const folder = yield* openFolder({ ".env": "KEY=1", "a.txt": "KEY=2" })
        const services = yield* Layer.build(
          LayerNode.compile(
            LayerNode.group([
              Database.node,
              Session.node,
              Permissions.node,
              ToolRegistry.node,
              SessionTodo.node,
              runnerTools,
            ]),
            [
              folder.location,
              [Database.node, Layer.succeed(Database.Service, yield* Database.Service)],
              [DurableEvents.node, DurableEvents.layerOf(FirstSessionEvent.Definitions)],
              [AgentV2.node, agents],
              [ConfigV2.node, Layer.mock(ConfigV2.Service, { entries: () => Effect.succeed([]) })],
            ],
          ),
        )
        yield* Effect.gen(function* () {
          const { id: sessionID } = yield* folder.inside(Session.use.create())
          const { definitions, settle } = yield* ToolRegistry.use.materialize(rules)
          for (const { inputSchema } of definitions) assert.deepInclude<object>(inputSchema, { type: "object" })
          const caller = { sessionID, agent: AgentV2.defaultID, assistantMessageID: SessionMessage.ID.create() }
          const call = (name: string, input: object) =>
            Effect.map(settle({ ...caller, call: { id: name, name, input } }), ({ result }) => result)

          assert.deepInclude(yield* call("read", { path: ".env" }), { type: "error" })
          const found = yield* call("grep", { pattern: "KEY" })
          assert.deepStrictEqual(found.value, `Found 1 matches\n${join(folder.root, "a.txt")}:\n  Line 1: KEY=2`)

          const line = { command: "git --version; touch made" }
          const running = yield* Effect.forkChild(call("bash", line))
          while ((yield* Permissions.use.list()).length === 0) yield* Effect.sleep("10 millis")
          assert.isFalse(existsSync(join(folder.root, "made")))
          const [request] = yield* Permissions.use.list()
          yield* Permissions.use.reply({ requestID: request!.id, reply: "always" })
          yield* Fiber.join(running)
          assert.isTrue(existsSync(join(folder.root, "made")))
          yield* call("bash", line)
          const other = yield* Effect.forkChild(call("bash", { command: "touch made; rm made" }))
          while ((yield* Permissions.use.list()).length === 0) yield* Effect.sleep("10 millis")
          yield* Fiber.interrupt(other)

          const todos = [{ content: "a", status: "new", priority: "high" }]
          yield* call("todowrite", { todos: [...todos, ...todos] })
          yield* call("todowrite", { todos })
          assert.deepStrictEqual(yield* SessionTodo.use.get(sessionID), todos)
        }).pipe(Effect.provide(services))
      }),
    )
  },
)
