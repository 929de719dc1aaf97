/**
 * An engine that works on prompts until they are answered: `node promptInProcess.ts <database file>`, and then `<directory>
 * <session> <message>` for each. Whoever starts it again sends the same prompts.
 */
import { writeSync } from "node:fs"
import { Effect, Layer, References, Schema } from "effect"
import { engineServices } from "../../../app/testing/engineServices.ts"
import { AbsolutePath } from "../../../foundation/database/storedPath.ts"
import { SessionID } from "../../../foundation/identifier/SessionID.ts"
import * as SessionMessage from "../../../session/next/SessionMessage.ts"
import * as V2Session from "../../../session/next/V2Session.ts"
import * as ApplicationTools from "../../../tool/next/ApplicationTools.ts"
import * as RunnerTool from "../../../tool/next/RunnerTool.ts"
import { storedIn } from "../../testing/agentMachine.ts"

const [file = "", ...words] = process.argv.slice(2)

process.stdin.on("end", () => process.exit(1)).resume()

const count = RunnerTool.make({
  description: "Counts",
  input: Schema.Unknown,
  output: Schema.String,
  execute: () =>
    Effect.as(
      Effect.andThen(
        Effect.sync(() => writeSync(1, "counted\n")),
        Effect.sleep(20),
      ),
      "one more",
    ),
})

const work = Effect.gen(function* () {
  yield* ApplicationTools.use.register({ count })
  const { active, create, prompt } = yield* V2Session.Service
  for (let place = 0; place < words.length; place += 3) {
    const [directory = "", session = "", message = ""] = words.slice(place)
    const sessionID = SessionID.make(session)
    yield* create({ id: sessionID, location: { directory: AbsolutePath.make(directory) } })
    yield* prompt({ sessionID, id: SessionMessage.ID.make(message), prompt: { text: "Count" } })
  }
  while ((yield* active).size > 0) yield* Effect.sleep(20)
})

await work.pipe(
  Effect.provide(
    Layer.provideMerge(
      engineServices([V2Session.node, ApplicationTools.node], [storedIn(file)]),
      Layer.succeed(References.MinimumLogLevel, "None"),
    ),
  ),
  Effect.scoped,
  Effect.runPromise,
)
process.exit()
