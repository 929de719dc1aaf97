import { parentPort, workerData } from "node:worker_threads"
import { type PageFormat, pageFormats } from "./pageFormats.ts"

const { html, format } = workerData as { readonly html: string; readonly format: PageFormat }

parentPort?.postMessage(pageFormats[format](html))
