/** HTML as models read it. A large page takes seconds, so this runs in a thread of its own. */
import { Effect } from "effect"
import { Worker } from "node:worker_threads"
import { Refusal } from "../Refusal.ts"
import type { PageFormat } from "./pageFormats.ts"

const PATIENCE = "30 seconds"

const tooComplex = new Refusal({ message: 'The page is too complex to be converted. Fetch it with the format "html"' })

/** A page that was made to keep its readers busy is given up. */
export const convertPage = (html: string, format: PageFormat): Effect.Effect<string, Refusal> =>
  Effect.callback<string, Refusal>((resume) => {
    const giveUp = () => resume(Effect.fail(tooComplex))
    const worker = new Worker(new URL("./pageThread.ts", import.meta.url), {
      workerData: { html, format },
      execArgv: [],
    })
    worker.once("message", (text: string) => resume(Effect.succeed(text)))
    worker.once("error", giveUp)
    worker.once("exit", giveUp)
    return Effect.promise(() => worker.terminate())
  }).pipe(Effect.timeoutOrElse({ duration: PATIENCE, orElse: () => Effect.fail(tooComplex) }))
