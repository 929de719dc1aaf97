/** An engine that is killed while a tool runs: `node promptUntilKilled.ts <database file> <directory> <session>` */
import { writeSync } from "node:fs"
import { Effect } from "effect"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import * as SessionPrompt from "../SessionPrompt.ts"
import { loopServices, storedIn, toolOf } from "./agentMachine.ts"

const [file = "", directory = "", session = ""] = process.argv.slice(2)

const endless = toolOf("endless", () =>
  Effect.andThen(
    Effect.sync(() => writeSync(1, "running")),
    Effect.never,
  ),
)

const prompt = SessionPrompt.use.prompt({
  sessionID: SessionID.make(session),
  parts: [{ type: "text", text: "Begin" }],
})

await prompt.pipe(
  Effect.provideService(InstanceRef, { directory, worktree: "/", project: { id: "global", worktree: "/" } }),
  Effect.provide(loopServices([endless], [storedIn(file)])),
  Effect.scoped,
  Effect.runPromise,
)
