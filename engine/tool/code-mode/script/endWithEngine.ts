import { Worker } from "node:worker_threads"

/** Stays open as long as the engine lives. */
const ENGINE = 3

/** A script at work doesn't hear that the engine is gone, so another thread listens. */
export const endWithEngine = (): void => {
  const watch = `
    try { require("node:fs").readSync(${ENGINE}, Buffer.alloc(1)) } catch {}
    process.kill(process.pid, "SIGKILL")`
  // It would otherwise take this process's output over, which then no longer waits until the engine has read.
  new Worker(watch, { eval: true, stdout: true, stderr: true })
}
