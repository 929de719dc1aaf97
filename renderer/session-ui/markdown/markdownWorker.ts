import { createMarkdownWorkerClient } from "./createMarkdownWorkerClient.ts"

/** One worker serves all texts of the page. */
export const {
  parseMarkdown,
  projectMarkdown,
  disposeMarkdownProjection,
  highlightStreamingCode,
  disposeStreamingCode,
} = createMarkdownWorkerClient(
  () => new Worker(new URL("./worker/worker.ts", import.meta.url), { type: "module", name: "markdown" }),
)
