import { TextDecoder } from "node:util"

/** `wsl` itself writes UTF-16, the programs that it runs write UTF-8. The first block of a stream decides for all of it. */
export const detectOutputEncoding = (chunk: Uint8Array): "utf-16le" | "utf-8" => {
  if (chunk[0] === 0xff && chunk[1] === 0xfe) return "utf-16le"
  const pairs = Math.floor(chunk.length / 2)
  if (pairs < 2) return "utf-8"
  let [even, odd] = [0, 0]
  for (let index = 0; index < pairs; index++) {
    if (chunk[2 * index] === 0) even++
    if (chunk[2 * index + 1] === 0) odd++
  }
  return odd >= Math.ceil(pairs / 3) && 2 * even <= odd ? "utf-16le" : "utf-8"
}

/** Has newer editions of `wsl` write UTF-8: their UTF-16 isn't recognised where it holds few Latin letters. */
export const withUtf8 = (): NodeJS.ProcessEnv => ({ ...process.env, WSL_UTF8: "1" })

export const createOutputDecoder = () => {
  let decoder: TextDecoder | undefined
  return {
    decode: (chunk: Uint8Array): string => {
      decoder ??= new TextDecoder(detectOutputEncoding(chunk))
      return decoder.decode(chunk, { stream: true })
    },
    flush: (): string => decoder?.decode() ?? "",
  }
}
