/** Many pages are written in another encoding than UTF-8, and say so in the answer's header or in their first lines. */

/** How a text of 16 bits or of UTF-8 may begin, whatever it says of itself. */
const marks: ReadonlyArray<readonly [bytes: ReadonlyArray<number>, encoding: string]> = [
  [[0xef, 0xbb, 0xbf], "utf-8"],
  [[0xff, 0xfe], "utf-16le"],
  [[0xfe, 0xff], "utf-16be"],
]

const inHeader = /;\s*charset\s*=\s*["']?([^\s;"']+)/i
const inPage = /^\s*<\?xml[^>]*\sencoding\s*=\s*["']([^"']+)|<meta\s[^>]*charset\s*=\s*["']?([\w-]+)/i

const decoderFor = (encoding: string) => {
  try {
    return new TextDecoder(encoding)
  } catch {
    return new TextDecoder()
  }
}

const declaredIn = (body: Buffer) => {
  const [, ofXml, ofHtml] = inPage.exec(body.toString("latin1", 0, 4096)) ?? []
  const encoding = ofXml ?? ofHtml ?? ""
  // The declaration itself could be read, so its letters aren't of 16 bits.
  return /^utf-?16/i.test(encoding) ? "" : encoding
}

export const decodePage = (body: Buffer, contentType: string): string => {
  const marked = marks.find(([bytes]) => bytes.every((byte, index) => body[index] === byte))?.[1]
  const isMarkup = /html|xml/i.test(contentType)
  const encoding = marked ?? inHeader.exec(contentType)?.[1] ?? (isMarkup ? declaredIn(body) : "")
  return decoderFor(encoding || "utf-8").decode(body)
}
