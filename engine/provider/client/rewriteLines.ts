/** Has each line of a streamed answer rewritten. None is torn apart: an event begins with "data:" on a line of its own. */
const linewise = (rewrite: (text: string) => string) => {
  let rest = ""
  return new TransformStream<string, string>({
    transform: (chunk, stream) => {
      const lines = (rest + chunk).split("\n")
      rest = lines.pop() ?? ""
      if (lines.length > 0) stream.enqueue(rewrite(`${lines.join("\n")}\n`))
    },
    flush: (stream) => {
      if (rest) stream.enqueue(rewrite(rest))
    },
  })
}

/** Other answers than streams of events stay as they are. */
export const rewriteLines = (response: Response, rewrite: (text: string) => string): Response => {
  if (!response.body || !response.headers.get("content-type")?.includes("text/event-stream")) return response
  const { status, statusText, headers } = response
  const body = response.body
    .pipeThrough(new TextDecoderStream())
    .pipeThrough(linewise(rewrite))
    .pipeThrough(new TextEncoderStream())
  return new Response(body, { status, statusText, headers })
}
