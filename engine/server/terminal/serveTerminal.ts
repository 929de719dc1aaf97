/*
 * Joins a WebSocket to a terminal. Output goes through an outbox, so the program never waits for a
 * slow page; input goes straight from the socket to the terminal. The socket is registered first,
 * so that a closing server can reach it, and only then attached. Everything lives in one scope,
 * which ends with the connection and detaches the listener.
 */
import { Effect, Result } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as Socket from "effect/socket/Socket"
import type * as Pty from "../../project/terminal/Pty.ts"
import { register, SERVER_CLOSING_EVENT } from "../listener/HttpApiWebSocketTracker.ts"
import { makeOutbox } from "./Outbox.ts"
import { chunks, decodeInput, metaFrame } from "./PtyProtocol.ts"

/** A position that a page can't mean counts as none. */
const cursorOf = (written: string | undefined) => {
  // "12" gives 12 and "-1" gives -1, while "-2", "1.5", "abc" and a missing text give undefined.
  const cursor = Number(written ?? NaN)
  return Number.isSafeInteger(cursor) && cursor >= -1 ? cursor : undefined
}

const ended = new Socket.CloseEvent(1000)
const refusals = {
  "Pty.NotFoundError": new Socket.CloseEvent(4404, "session not found"),
  "Pty.ExitedError": new Socket.CloseEvent(4404, "session exited"),
}

/** Makes the current request a connection to a terminal, until either side ends it. */
export const serveTerminal = Effect.fnUntraced(function* (terminals: Pty.Interface, id: Pty.ID, position?: string) {
  const socket = yield* Effect.flatMap(HttpServerRequest, ({ upgrade }) => upgrade)
  const { pull } = yield* socket.reader
  const { write } = yield* socket.writer
  // A page that is gone or doesn't read can hold this up for a second at most, and a failed write
  // doesn't matter any more.
  const closeWith = (event: Socket.CloseEvent) => Effect.ignore(Effect.timeout(write(event), "1 second"))
  if (!(yield* register(write(SERVER_CLOSING_EVENT)))) return yield* closeWith(SERVER_CLOSING_EVENT)

  const { put, sendWith } = yield* makeOutbox
  const listener = { onData: put, onEnd: () => put(ended) }
  const attachment = yield* Effect.result(terminals.attach(id, { cursor: cursorOf(position), ...listener }))
  if (Result.isFailure(attachment)) return yield* closeWith(refusals[attachment.failure._tag])
  const { replay, cursor, activate, detach, write: type } = attachment.success
  // Runs however the connection ends, by an error or an interruption too. Without it the terminal
  // would keep a listener whose outbox nobody reads.
  yield* Effect.addFinalizer(() => Effect.sync(detach))
  // The replay, then the position, then `activate`: the page counts the text after the position
  // frame, so nothing that it missed may come behind it.
  chunks(replay).forEach(put)
  put(metaFrame(cursor))
  activate()

  const receive = Effect.forever(
    Effect.map(pull, (messages) => {
      for (const message of messages) type(decodeInput(message) ?? "")
    }),
  )
  // The first to end interrupts the other. Sending ends after a closing frame, which comes when
  // the program ends or the outbox is full; receiving ends when the socket can't be read any more.
  yield* Effect.ignore(Effect.raceFirst(sendWith(write), receive))
}, Effect.scoped)
