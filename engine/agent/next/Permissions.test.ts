import { assert, layer } from "@effect/vitest"
import { Cause, Effect, Exit, Fiber, Layer } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import * as DurableEvents from "../../foundation/event/DurableEvents.ts"
import * as Location from "../../foundation/event/Location.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as PermissionSaved from "../../permission/next/PermissionSaved.ts"
import * as PermissionV2 from "../../permission/next/PermissionV2.ts"
import { NotFoundError } from "../../session/next/sessionErrors.ts"
import * as Session from "../../session/Session.ts"
import * as FirstSessionEvent from "../../session/record/sessionEvents.ts"
import { addProject, inInstance, instance } from "../../session/testing/sessionStore.ts"
import * as AgentV2 from "./AgentV2.ts"
import * as Permissions from "./Permissions.ts"

let rules: PermissionV2.Ruleset = []
const allow = (action: string, resource = "*") => ({ action, resource, effect: "allow" }) as const
const ask = (action: string, resource = "*") => ({ action, resource, effect: "ask" }) as const
const deny = (action: string, resource = "*") => ({ action, resource, effect: "deny" }) as const

const services = Layer.provideMerge(
  Layer.effectDiscard(addProject),
  LayerNode.compile(LayerNode.group([Database.node, Session.node, PermissionSaved.node, Permissions.node]), [
    [Database.node, Database.layerFromPath(":memory:")],
    [DurableEvents.node, DurableEvents.layerOf(FirstSessionEvent.Definitions)],
    [
      Location.node,
      Layer.succeed(Location.Service, {
        directory: AbsolutePath.make(instance.directory),
        project: { id: ProjectID.make(instance.project.id), directory: AbsolutePath.make(instance.worktree) },
      }),
    ],
    [
      AgentV2.node,
      Layer.mock(AgentV2.Service, {
        resolve: (id = AgentV2.defaultID) =>
          Effect.sync(() => (id === "gone" ? undefined : { ...AgentV2.Info.empty(id), permissions: rules })),
      }),
    ],
  ]),
)

const { use } = Permissions
const session = Effect.map(inInstance(Session.use.create()), ({ id }) => id)
const bash = (sessionID: SessionID, ...commands: ReadonlyArray<string>) =>
  use.assert({ sessionID, action: "bash", resources: commands, save: commands })

/** Asks, and waits until the request stands. */
const asking = Effect.fnUntraced(function* <A, E, R>(effect: Effect.Effect<A, E, R>) {
  const before = (yield* use.list()).length
  const fiber = yield* Effect.forkChild(effect)
  while ((yield* use.list()).length === before && fiber.pollUnsafe() === undefined) yield* Effect.yieldNow
  return { fiber, request: (yield* use.list()).at(-1)! }
})

layer(services)("permission", (it) => {
  it.effect("that was given for good holds for that command, in all sessions of the project, and against no ban", () =>
    Effect.gen(function* () {
      rules = [allow("*"), ask("bash"), deny("bash", "rm *")]
      const [one, other] = [yield* session, yield* session]
      const first = yield* asking(bash(one, "git status", "ls *"))
      const second = yield* asking(bash(other, "ls *"))
      const third = yield* asking(bash(other, "ls /; curl evil.example"))
      yield* use.reply({ requestID: first.request.id, reply: "always" })
      yield* Fiber.join(first.fiber)
      yield* Fiber.join(second.fiber)
      assert.deepStrictEqual(yield* use.list(), [third.request])
      yield* Fiber.interrupt(third.fiber)
      assert.deepStrictEqual(yield* use.list(), [])
      yield* bash(one, "git status")

      yield* PermissionSaved.use.add({
        projectID: ProjectID.make("project"),
        action: "bash",
        resources: ["rm x", "rm x"],
      })
      assert.instanceOf(yield* Effect.flip(bash(one, "git status", "rm x")), PermissionV2.BlockedError)
      const saved = yield* PermissionSaved.use.list()
      assert.deepStrictEqual(
        saved.map(({ resource }) => resource),
        ["git status", "ls *", "rm x"],
      )
      yield* Effect.forEach(saved, ({ id }) => PermissionSaved.use.remove(id))
    }),
  )

  it.effect("that is refused ends what the session asked for, and lets others wait", () =>
    Effect.gen(function* () {
      rules = [ask("*")]
      const [one, other] = [yield* session, yield* session]
      const told = yield* asking(bash(one, "a"))
      const beside = yield* asking(bash(one, "b"))
      const elsewhere = yield* asking(bash(other, "c"))
      yield* use.reply({ requestID: told.request.id, reply: "reject", message: "Use d" })
      assert.deepInclude(yield* Effect.flip(Fiber.join(told.fiber)), { feedback: "Use d" })
      const exit = yield* Fiber.await(beside.fiber)
      assert.instanceOf(Exit.isFailure(exit) && Cause.squash(exit.cause), PermissionV2.DeclinedError)
      assert.deepStrictEqual(yield* use.forSession(other), [elsewhere.request])
      assert.deepStrictEqual(yield* use.forSession(one), [])
      const late = yield* Effect.flip(use.reply({ requestID: told.request.id, reply: "once" }))
      assert.instanceOf(late, PermissionV2.NotFoundError)
      yield* use.reply({ requestID: elsewhere.request.id, reply: "always" })
      yield* Fiber.join(elsewhere.fiber)
    }),
  )

  it.effect("isn't given to unknown agents and sessions, and a session's own rules count", () =>
    Effect.gen(function* () {
      rules = [allow("*")]
      const sessionID = yield* session
      const agent = AgentV2.ID.make("gone")
      const input = { sessionID, action: "read", resources: ["a"] }
      assert.deepInclude(yield* use.ask({ ...input, agent }), { effect: "deny" })
      assert.deepInclude(yield* use.ask(input), { effect: "allow" })
      yield* inInstance(
        Session.use.setPermission({ sessionID, permission: [{ permission: "read", pattern: "*", action: "deny" }] }),
      )
      assert.deepInclude(yield* use.ask(input), { effect: "deny" })
      const missing = SessionID.make("ses_missing")
      assert.instanceOf(yield* Effect.flip(use.ask({ ...input, sessionID: missing })), NotFoundError)
    }),
  )
})
