/*
 * Records the browser's network activity through its tracing and writes the result to a file.
 * `start` picks the processes to trace and remembers the file, which also serves as the sign that
 * a recording runs. `stop` ends the trace, waits for the handle of its stream and copies the
 * stream to disk piece by piece.
 */
import { createWriteStream } from "node:fs"
import { rename } from "node:fs/promises"
import { pipeline } from "node:stream/promises"
import type { NetworkLog } from "../port/NetworkLog.ts"
import type { DevToolsSession } from "./DevTools.ts"
import { networkTraceConfig } from "./networkTraceConfig.ts"

/** The browser's own log of its network, taken from its tracing: it keeps the newest events in a ring of memory. */
export class NetworkTrace implements NetworkLog {
  readonly #browser: () => Promise<DevToolsSession>
  #file: string | undefined

  /**
   * A function, since the session is asked for anew at each start and stop.
   */
  constructor(browser: () => Promise<DevToolsSession>) {
    this.#browser = browser
  }

  isRecording(): boolean {
    return this.#file !== undefined
  }

  async start(file: string, { maxBytes }: { readonly maxBytes: number }): Promise<void> {
    if (this.#file !== undefined) throw new Error(`The network is being recorded to ${this.#file} already`)
    const browser = await this.#browser()
    this.#file = file
    try {
      const perfettoConfig = networkTraceConfig(maxBytes, await processesWithNetwork(browser))
      await browser.send("Tracing.start", { transferMode: "ReturnAsStream", perfettoConfig })
    } catch (error) {
      // After a failed start nothing is being recorded, and another one may be tried.
      this.#file = undefined
      throw error
    }
  }

  async stop(): Promise<void> {
    const file = this.#file
    if (file === undefined) return
    // Forgotten before the first `await`, so that a second `stop` in the meantime returns at once
    // and doesn't end the trace twice.
    this.#file = undefined
    const browser = await this.#browser()
    // Listens before `Tracing.end` is sent, or the completion could be missed. A browser that goes
    // away resolves it too, so `stop` doesn't wait forever.
    const completed = new Promise<string | undefined>((resolve) => {
      browser.on("Tracing.tracingComplete", ({ stream }) => resolve(stream))
      browser.onClose(() => resolve(undefined))
    })
    await browser.send("Tracing.end")
    const stream = await completed
    if (stream === undefined) throw new Error("The network log was lost with the browser")
    await save(browser, stream, file)
  }
}

/** Everything but the pages. */
const processesWithNetwork = async (browser: DevToolsSession): Promise<readonly number[]> => {
  // The browser begins its network process only when there is something to ask it.
  await browser.send("Storage.getCookies")
  const { processInfo } = await browser.send("SystemInfo.getProcessInfo")
  return processInfo.filter(({ type }) => type !== "renderer").map(({ id }) => id)
}

const save = async (browser: DevToolsSession, handle: string, file: string): Promise<void> => {
  // The log gets its final name only once it is complete, so a broken transfer never leaves half a
  // log under `file`.
  const unfinished = `${file}.part`
  await pipeline(read(browser, handle), createWriteStream(unfinished, { mode: 0o600 }))
  await rename(unfinished, file)
  await browser.send("IO.close", { handle })
}

/**
 * The next piece is read only when the writer wants it, so the log needn't fit into memory. The
 * last piece may carry data as well, hence `eof` is looked at after the `yield`.
 */
async function* read(browser: DevToolsSession, handle: string): AsyncGenerator<Buffer> {
  for (let eof = false; !eof;) {
    const chunk = await browser.send("IO.read", { handle })
    yield Buffer.from(chunk.data, chunk.base64Encoded ? "base64" : "utf8")
    eof = chunk.eof
  }
}
