/** Nobody shows any more what was asked for. */
export class MarkdownWorkerDisposedError extends Error {
  override readonly name = "MarkdownWorkerDisposedError"
}

/** The same was asked with a newer text. */
export class MarkdownWorkerSupersededError extends Error {
  override readonly name = "MarkdownWorkerSupersededError"
}

/** There is no worker, and there won't be one. */
export class MarkdownWorkerUnavailableError extends Error {
  override readonly name = "MarkdownWorkerUnavailableError"
}
