/** The first words of an answer, without white space before them, and the whole answer to read on. */
export const beginningOf = async (response: Response): Promise<readonly [string, Response]> => {
  if (!response.body) return ["", response]
  const [start, body] = response.body.tee()
  let words = ""
  for await (const piece of start.pipeThrough(new TextDecoderStream())) {
    words = (words + piece).trimStart()
    if (words) break
  }
  return [words, new Response(body, response)]
}
