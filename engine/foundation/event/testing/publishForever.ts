/** An engine that commits events until it is killed: `node publishForever.ts <database file> <session>…` */
import { writeSync } from "node:fs"
import { Effect, Layer } from "effect"
import * as Database from "../../database/Database.ts"
import * as DurableEvents from "../DurableEvents.ts"
import * as EventV2 from "../EventV2.ts"
import { addSession, projectTodos, TodoAdded } from "./todoList.ts"

const [file = "", ...sessions] = process.argv.slice(2)

const publishForever = (sessionID: string) =>
  EventV2.use.publish(TodoAdded, { sessionID, content: `After ${process.uptime()} s` }).pipe(
    Effect.tap(({ durable }) => Effect.sync(() => writeSync(1, `${sessionID} ${durable?.seq}\n`))),
    Effect.forever,
  )

const store = EventV2.layer.pipe(
  Layer.provide(DurableEvents.layerOf([TodoAdded])),
  Layer.provideMerge(Database.layerFromPath(file)),
)

await Effect.runPromise(
  Effect.gen(function* () {
    yield* Effect.forEach(sessions, addSession)
    yield* projectTodos
    yield* Effect.forEach([...sessions, ...sessions], publishForever, { concurrency: "unbounded" })
  }).pipe(Effect.provide(store)),
)
