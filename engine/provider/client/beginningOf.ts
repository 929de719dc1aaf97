/** The first words of an answer, without white space before them, and the whole answer to read on. */
export const beginningOf = async (response: Response): Promise<readonly [string, Response]> => {
  if (!response.body) return ["", new Response(null, response)]
  const reader = response.body.getReader()
  const decoder = new TextDecoder()
  const read: Array<Uint8Array> = []
  let words = ""
  while (!words) {
    const { done, value } = await reader.read()
    if (done) break
    read.push(value)
    words = decoder.decode(value, { stream: true }).trimStart()
  }
  const body = new ReadableStream<Uint8Array>({
    start: (stream) => {
      for (const piece of read) stream.enqueue(piece)
    },
    pull: async (stream) => {
      const { done, value } = await reader.read()
      if (done) stream.close()
      else stream.enqueue(value)
    },
    cancel: (reason) => reader.cancel(reason),
  })
  return [words, new Response(body, response)]
}
