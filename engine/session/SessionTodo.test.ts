/*
 * Runs both generations of the task list against one database in memory. Each test creates a
 * session of its own, so the lists don't mix although the services are shared. The first writes
 * through one generation, reads through both and gathers the published events along the way. The
 * second makes a write fail halfway and looks at what is left.
 */
import { assert, layer } from "@effect/vitest"
import { Effect, Layer } from "effect"
import * as Database from "../foundation/database/Database.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as DurableEvents from "../foundation/event/DurableEvents.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as Location from "../foundation/event/Location.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as SessionTodoV2 from "./next/SessionTodo.ts"
import * as SessionEvent from "./record/sessionEvents.ts"
import * as Session from "./Session.ts"
import * as SessionTodo from "./SessionTodo.ts"
import { addProject, inInstance } from "./testing/sessionStore.ts"

const directory = AbsolutePath.make("/repository")

/**
 * `addProject` runs on top of the compiled services while the layer is built, so before any test.
 * `provideMerge` also passes those services on to the tests. The pairs put other layers in the
 * place of the named nodes.
 */
const services = Layer.effectDiscard(addProject).pipe(
  Layer.provideMerge(
    LayerNode.compile(
      LayerNode.group([Database.node, EventV2Bridge.node, Session.node, SessionTodo.node, SessionTodoV2.node]),
      [
        [Database.node, Database.layerFromPath(":memory:")],
        [DurableEvents.node, DurableEvents.layerOf(SessionEvent.Definitions)],
        [
          Location.node,
          Layer.succeed(Location.Service, { directory, project: { id: ProjectID.make("project"), directory } }),
        ],
      ],
    ),
  ),
)

/**
 * Only the content varies, so a list in the wrong order or with a wrong length shows there.
 */
const todo = (content: string): SessionTodo.Todo => ({ content, status: "pending", priority: "high" })

layer(services)("the tasks of a session", (it) => {
  // The same test with the roles swapped: `own` writes, and `other` must read the same from the
  // shared table.
  it.effect.each([
    ["older", SessionTodo.use, SessionTodoV2.use],
    ["newer", SessionTodoV2.use, SessionTodo.use],
  ] as const)("written by the %s generation are read by both, as they were written", ([, own, other]) =>
    Effect.gen(function* () {
      const { id: sessionID } = yield* Session.use.create()
      const heard: Array<ReadonlyArray<SessionTodo.Todo>> = []
      // Listens before the first update, or that one would be missing from `heard`. Events of
      // other types pass by.
      const stop = yield* EventV2Bridge.use.listen(({ type, data }) =>
        Effect.sync(() => type === SessionTodo.Updated.type && heard.push(data.todos)),
      )
      // The first list is unsorted and holds a duplicate, so sorting or merging equal tasks would
      // show. The second must replace it, not add to it. The empty one must clear the table
      // without inserting anything.
      const lists = [[todo("b"), todo("a"), todo("a")], [todo("c")], []]
      for (const todos of lists) {
        yield* own.update({ sessionID, todos })
        assert.deepStrictEqual([yield* own.get(sessionID), yield* other.get(sessionID)], [todos, todos])
      }
      yield* stop
      assert.deepStrictEqual(heard, lists)
    }).pipe(inInstance),
  )

  it.effect("stay as they were when the new ones can't be stored", () =>
    Effect.gen(function* () {
      const { id: sessionID } = yield* Session.use.create()
      yield* SessionTodo.use.update({ sessionID, todos: [todo("a")] })
      // The cast gets a null content past the type checker, so that it is the database that
      // refuses it.
      const broken = { content: null } as unknown as SessionTodo.Todo
      // `update` turns database errors into defects. `Effect.exit` makes a value of them, and the
      // test can go on.
      const exit = yield* Effect.exit(SessionTodo.use.update({ sessionID, todos: [todo("b"), broken] }))
      assert.strictEqual(exit._tag, "Failure")
      // By the time the insert fails, the old rows are already deleted. Only the rollback of the
      // transaction brings "a" back.
      assert.deepStrictEqual(yield* SessionTodo.use.get(sessionID), [todo("a")])
      // A session that doesn't exist has an empty list and is no failure.
      assert.deepStrictEqual(yield* SessionTodo.use.get(SessionID.make("ses_missing")), [])
    }).pipe(inInstance),
  )
})
