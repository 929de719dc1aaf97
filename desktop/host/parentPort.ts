import { Worker } from "node:worker_threads"
import { Emitter } from "./Emitter.ts"
import type { ParentPort } from "./port/ParentPort.ts"
import { endProcessTree } from "../process/processTree.ts"

let port: ParentPort | undefined

/**
 * The line to the process that forked this one, or undefined if none did. When the line breaks, the process ends, and
 * the programs that it started end too.
 */
export const parentPort = (): ParentPort | undefined => {
  if (process.send) port ??= openPort()
  return port
}

const openPort = (): ParentPort => {
  const emitter = new Emitter<{ message: [message: unknown] }>()
  process.on("message", (message) => emitter.emit("message", message))
  process.on("disconnect", () => endProcessTree(process.pid))
  endWithParent()
  return {
    on: (event, listener) => emitter.on(event, listener),
    once: (event, listener) => emitter.once(event, listener),
    postMessage: (message) => void (process.connected && process.send?.(message)),
  }
}

/**
 * A busy event loop would not notice the broken line, so a thread beside it watches the parent too. It leaves some
 * seconds to the loop, which also finds the programs that have left the group.
 */
const endWithParent = () => {
  const watch = `
    const parent = ${process.ppid}
    const end = () => {
      try { process.kill(-process.pid, "SIGKILL") } catch { process.kill(process.pid, "SIGKILL") }
    }
    const isThere = () => {
      try { return process.kill(parent, 0) && process.ppid === parent } catch { return false }
    }
    let missed = 0
    setInterval(() => { if (!isThere() && ++missed > 2) end() }, 2000)`
  new Worker(watch, { eval: true, env: {}, execArgv: [], stdin: false }).unref()
}
