/**
 * Knows whose code is running: that of a plugin, and all that it sets off, however much later. Node would end the engine
 * with all its sessions for an error that nobody catches; one of a plugin's only concerns the plugin.
 */
import { AsyncLocalStorage } from "node:async_hooks"

interface Run {
  readonly plugin: string
  /** The directory opens when this has come to an end. */
  keepsClosed: boolean
}

const runs = new AsyncLocalStorage<Run>()

export const runPlugin = <A>(plugin: string, work: () => A): A => runs.run({ plugin, keepsClosed: false }, work)

/** The same for what a directory waits for while it opens. */
export const startPlugin = async (plugin: string, work: () => unknown): Promise<void> => {
  const run = { plugin, keepsClosed: true }
  try {
    await runs.run(run, work)
  } finally {
    run.keepsClosed = false
  }
}

type Fetch = (request: Request) => Promise<Response>

/**
 * The engine answers for a directory once it is open. A plugin that waits for such an answer while it starts would wait for
 * itself, so after that time its request fails.
 */
export const withoutCircle =
  (send: Fetch, milliseconds: number): Fetch =>
  async (request) => {
    const run = runs.getStore()
    if (!run?.keepsClosed) return send(request)
    const { promise: circle, reject } = Promise.withResolvers<never>()
    const timer = setTimeout(() => {
      if (run.keepsClosed)
        reject(new Error("the engine answers once its plugins have started: ask it in a hook, or don't wait for it"))
    }, milliseconds)
    try {
      return await Promise.race([send(request), circle])
    } finally {
      clearTimeout(timer)
    }
  }

export type Report = (error: unknown, plugin: string | undefined) => void

/** Hears of what nobody caught. Errors of the engine itself still end it, for nobody knows what they left behind. */
export const surviveFailures = (report: Report): (() => void) => {
  const onRejection = (error: unknown) => report(error, runs.getStore()?.plugin)
  const onError = (error: unknown) => {
    const run = runs.getStore()
    if (run) report(error, run.plugin)
    else if (process.listenerCount("uncaughtException") === 1) throw error
  }
  process.on("unhandledRejection", onRejection).on("uncaughtException", onError)
  return () => process.off("unhandledRejection", onRejection).off("uncaughtException", onError)
}
