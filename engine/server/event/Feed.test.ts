import { assert, it } from "@effect/vitest"
import { Effect, Exit, Stream } from "effect"
import * as Feed from "./Feed.ts"

const read = ({ response: { body } }: Feed.Feed) =>
  body._tag === "Stream" ? Stream.mkString(Stream.decodeText(body.stream)) : Effect.die("not a stream")

it.effect("a client gets what waited for it, and then the end", () =>
  Effect.gen(function* () {
    const feed = yield* Feed.make()
    feed.push({ text: "one\ntwo" })
    feed.push({ text: "é" })
    feed.end()
    feed.push({ text: "late" })
    assert.strictEqual(yield* read(feed), 'data: {"text":"one\\ntwo"}\n\ndata: {"text":"é"}\n\n')
  }),
)

it.effect("a client that falls behind is cut off, and keeps no memory", () =>
  Effect.gen(function* () {
    const feed = yield* Feed.make(100)
    for (let count = 0; count < 10; count++) feed.push({ text: "twenty characters ..." })
    assert.isTrue(Exit.isFailure(yield* Effect.exit(read(feed))))
  }),
)
