/** Answers over a WebSocket, which stays open for the next question. */
import type { WebSocket } from "ws"
import type { Cut, Refusal } from "./answers.ts"
import type { Asking } from "./httpLine.ts"
import type { Line } from "./Line.ts"

const cuts: Readonly<Record<Cut, (socket: WebSocket) => void>> = {
  reset: (socket) => socket.terminate(),
  "hang-up": (socket) => socket.terminate(),
  "mid-line": (socket) => {
    // Half an event: JSON that breaks off inside a string.
    socket.send('{"type":"response.output_te')
    socket.close()
  },
  early: (socket) => socket.close(),
}

/**
 * Turns each event into one message of JSON. `outcome` settles once: the first of an answer's end,
 * a refusal, a cut or the socket's closing decides, and later ones change nothing.
 */
export const socketLine = ({ protocol, model, body }: Asking, socket: WebSocket): Line => {
  const { promise: outcome, resolve } = Promise.withResolvers<"answered" | "abandoned">()
  let hasBegun = false
  const send = (events: ReadonlyArray<object | string>) => {
    hasBegun = true
    for (const event of events) socket.send(JSON.stringify(event))
  }
  const fail = (refusal: Refusal) => {
    send([{ status: refusal.status, ...protocol.refusal(refusal) }])
    resolve("answered")
  }
  socket.once("close", () => resolve("abandoned"))
  return {
    refuse: fail,
    open: (ending) => {
      const writer = protocol.write(model, ending, body)
      return {
        // The opening events wait for the first content, so a refusal before it goes out without
        // them. `send` sets `hasBegun`, which keeps them from being sent twice.
        content: (content) => send([...(hasBegun ? [] : writer.start()), ...writer.content(content)]),
        end: () => {
          send([...(hasBegun ? [] : writer.start()), ...writer.end()])
          resolve("answered")
        },
        fail,
      }
    },
    hasBegun: () => hasBegun,
    cut: (how) => {
      // Has to come before the cut, whose `close` event would otherwise settle the outcome as
      // `abandoned`.
      resolve("answered")
      cuts[how](socket)
    },
    outcome,
  }
}
