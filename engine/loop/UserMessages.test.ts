import { assert, layer } from "@effect/vitest"
import { Effect, Exit, Fiber, Layer } from "effect"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import { PartID } from "../foundation/identifier/PartID.ts"
import * as Session from "../session/Session.ts"
import * as Images from "./Images.ts"
import { RefusedPrompt } from "./RefusedPrompt.ts"
import * as SessionPrompt from "./SessionPrompt.ts"
import { loopServices, openAgent, textOf } from "./testing/agentMachine.ts"

const slowly = Layer.succeed(Images.Service, { normalize: (picture) => Effect.delay(Effect.succeed(picture), 200) })

const text = (content: string) => ({ type: "text", text: content }) as const

layer(loopServices(undefined, [[Images.node, slowly]]), { excludeTestServices: true })("a user's message", (it) => {
  it.effect("keeps its place, however long its pictures take", () =>
    Effect.gen(function* () {
      const { ask, messages } = yield* openAgent(() => "Fine")
      const picture = { type: "file", mime: "image/png", url: "data:image/png;base64,AA==" } as const
      const first = yield* Effect.forkChild(ask("", { parts: [text("first"), picture], noReply: true }))
      yield* Effect.sleep(20)
      yield* ask("second", { noReply: true })
      yield* Fiber.join(first)
      assert.deepStrictEqual((yield* messages).map(textOf), ["first", "second"])
    }),
  )

  it.effect("is made once and answered once, though its request comes again", () =>
    Effect.gen(function* () {
      const { ask, messages, model } = yield* openAgent(() => "Fine")
      const messageID = MessageID.ascending()
      const answers = yield* Effect.all([ask("Hello", { messageID }), ask("Hello", { messageID })], {
        concurrency: "unbounded",
      })
      answers.push(yield* ask("Hello", { messageID }))
      assert.lengthOf(new Set(answers.map(({ info }) => info.id)), 1)
      assert.deepStrictEqual((yield* messages).map(textOf), ["Hello", "Fine"])
      assert.lengthOf(model.requests, 1)
    }),
  )

  it.effect("never takes the place of another", () =>
    Effect.gen(function* () {
      const { ask, messages, folder } = yield* openAgent(() => "Fine")
      const messageID = MessageID.ascending()
      const part = { ...text("Mine"), id: PartID.ascending() }
      const answer = yield* ask("", { messageID, parts: [part] })
      const { id: sessionID } = yield* folder.inside(Session.use.create())
      const foreign: ReadonlyArray<Partial<SessionPrompt.PromptInput>> = [
        { sessionID, messageID },
        { sessionID, parts: [part] },
        { parts: [part] },
        { messageID: answer.info.id },
      ]
      for (const request of foreign) {
        const exit = yield* Effect.exit(ask("Yours", request))
        assert.instanceOf(
          Exit.isFailure(exit) && exit.cause.reasons.map((reason) => "defect" in reason && reason.defect)[0],
          RefusedPrompt,
        )
      }
      assert.deepStrictEqual((yield* messages).map(textOf), ["Mine", "Fine"])
      assert.lengthOf(yield* folder.inside(Effect.orDie(Session.use.messages({ sessionID }))), 0)
    }),
  )
})
