/** An engine that writes answers until it is killed: `node answerForever.ts <database file> <session>` */
import { writeSync } from "node:fs"
import { Effect } from "effect"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as Session from "../Session.ts"
import { answer, question, step, storeIn, text } from "./sessionStore.ts"

const [file = "", session = ""] = process.argv.slice(2)

const converse = Effect.gen(function* () {
  const { updateMessage, updatePart } = Session.use
  const user = question(SessionID.make(session))
  const reply = answer(user)
  yield* updateMessage(user)
  yield* updateMessage(reply)
  let said = text(reply, "")
  for (let word = 0; word < 10; word++) {
    said = { ...said, text: `${said.text} word ${word}` }
    yield* updatePart(said)
  }
  yield* updatePart(step(reply, 1, 10))
  yield* updateMessage({ ...reply, finish: "stop", cost: 1 })
  yield* Effect.sync(() => writeSync(1, `${reply.id}\n`))
})

await Effect.runPromise(Effect.forever(converse).pipe(Effect.provide(storeIn(file))))
