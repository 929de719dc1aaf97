import { Effect, Queue } from "effect"
import * as Socket from "effect/socket/Socket"
import { chunks } from "./PtyProtocol.ts"

type Frame = string | Uint8Array | Socket.CloseEvent

/** Room for a whole replay, and for as much again while it is being read. */
const maxUnread = 4 * 1024 * 1024

/** The page may come back, with its position. */
const TOO_SLOW = new Socket.CloseEvent(1013, "output unread")

/** Short pieces of text go as one frame. */
const joined = (frames: ReadonlyArray<Frame>): ReadonlyArray<Frame> => {
  const all: Array<Frame> = []
  let texts: Array<string> = []
  const closeText = () => {
    all.push(...chunks(texts.join("")))
    texts = []
  }
  for (const frame of frames) {
    if (typeof frame === "string") texts.push(frame)
    else {
      closeText()
      all.push(frame)
    }
  }
  closeText()
  return all
}

/** What a page still has to read, in order. The program doesn't wait for it, and it doesn't get all of the memory. */
export const makeOutbox = Effect.gen(function* () {
  const frames = yield* Queue.unbounded<Frame>()
  let unread = 0
  let isFull = false

  const put = (frame: Frame) => {
    if (isFull) return
    if (typeof frame === "string") unread += frame.length
    isFull = unread > maxUnread
    Queue.offerUnsafe(frames, isFull ? TOO_SLOW : frame)
  }

  /** Sends all that comes, up to a closing frame. */
  const sendWith = Effect.fnUntraced(function* <E>(write: (frame: Frame) => Effect.Effect<void, E>) {
    while (true) {
      for (const frame of joined(yield* Queue.takeAll(frames))) {
        yield* write(frame)
        if (Socket.isCloseEvent(frame)) return
        if (typeof frame === "string") unread -= frame.length
      }
    }
  })

  return { put, sendWith }
})
