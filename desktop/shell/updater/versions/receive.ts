/** A server that sends nothing for as long is given up. In milliseconds. */
const SILENCE = 60_000

/** What lies at the address, piece by piece. Fails as soon as there are more bytes than expected. */
export async function* receive(url: string, mostBytes: number, silence = SILENCE): AsyncGenerator<Uint8Array> {
  const waiting = new AbortController()
  const impatience = setTimeout(() => waiting.abort(new Error(`${url} has fallen silent`)), silence)
  try {
    const response = await fetch(url, { signal: waiting.signal, cache: "no-store" })
    if (!response.ok || !response.body) throw new Error(`${url} answered with status ${response.status}`)
    let received = 0
    for await (const chunk of response.body) {
      impatience.refresh()
      received += chunk.length
      if (received > mostBytes) throw new Error(`${url} is longer than expected`)
      yield chunk
    }
  } finally {
    clearTimeout(impatience)
  }
}
