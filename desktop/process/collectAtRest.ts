import { setFlagsFromString } from "node:v8"
import { runInNewContext } from "node:vm"

/** All in milliseconds. */
export interface RestOptions {
  /** Leaves the start of the application alone, when everybody waits. */
  readonly after?: number
  /** Without work for as long, a process rests. */
  readonly rest?: number
  /** What less of the processor's time has left behind isn't worth the pause. */
  readonly work?: number
}

/** The part of its time that a process needs for being there. */
const breathing = 0.02

/**
 * Gives back what the work of this process has left in memory, each time when it rests. V8 looks for garbage when it needs
 * room: a process that rests needs none, and keeps more of it than it uses itself.
 */
export const collectAtRest = ({ after = 10_000, rest = 500, work = 1_000 }: RestOptions = {}): void => {
  let before = process.cpuUsage()
  // The start leaves much behind, however fast the machine is.
  let worked = work
  const look = () => {
    const now = process.cpuUsage()
    const spent = (now.user - before.user + now.system - before.system) / 1_000
    before = now
    worked += spent
    if (spent > rest * breathing || worked < work) return
    worked = 0
    collect()
    // That was no work. It would count for the next time, and a process with much in memory would never come to rest.
    before = process.cpuUsage()
  }
  setTimeout(() => setInterval(look, rest).unref(), after).unref()
}

type Collect = (options: { readonly type: "major"; readonly flavor: "last-resort" }) => void

/** Only this kind also gives the room back to the system. */
const collect = () => {
  setFlagsFromString("--expose-gc")
  const gc = runInNewContext("gc") as Collect
  setFlagsFromString("--no-expose-gc")
  gc({ type: "major", flavor: "last-resort" })
}
