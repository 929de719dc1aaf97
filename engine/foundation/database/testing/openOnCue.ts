/** An engine that says when it is ready, and opens the database file that it is told then. */
import { Effect } from "effect"
import * as Database from "../Database.ts"

process.once("message", async (file: string) => {
  await Effect.runPromise(Effect.provide(Effect.asVoid(Database.Service), Database.layerFromPath(file)))
  process.disconnect()
})
process.send?.("ready")
