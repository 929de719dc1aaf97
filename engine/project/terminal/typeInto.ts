import { writeSync } from "node:fs"
import type { Socket } from "node:net"

/** The engine's end of a terminal. Its number is free for another file as soon as the socket is closed. */
export interface TerminalEnd {
  readonly fd: number
  readonly _socket: Pick<Socket, "destroyed">
}

const pause = 10

/**
 * Types into a terminal, in order and without waiting. The library's own way waits until the program reads, and with it
 * the whole engine: a long text pasted into a busy program would stop everything.
 */
export const typeInto = ({ fd, _socket: socket }: TerminalEnd): ((text: string) => void) => {
  let left = Buffer.alloc(0)
  let isWaiting = false

  const typeMore = () => {
    isWaiting = false
    try {
      while (left.length > 0 && !socket.destroyed) left = left.subarray(writeSync(fd, left))
    } catch (error) {
      isWaiting = (error as NodeJS.ErrnoException).code === "EAGAIN"
      if (isWaiting) setTimeout(typeMore, pause)
      // Nobody is there any more: the program's end is about to be told.
      else left = Buffer.alloc(0)
    }
  }

  return (text) => {
    left = Buffer.concat([left, Buffer.from(text)])
    if (!isWaiting) typeMore()
  }
}
