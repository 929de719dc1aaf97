/**
 * Patches travel as text, which only holds what is UTF-8. The change of any other file can be written the way git writes
 * one of a binary file: the whole new content, compressed, in letters that every text can hold.
 */
import { isUtf8 } from "node:buffer"
import { deflateSync } from "node:zlib"
import { headerAndHunks, splitPatch } from "./splitPatch.ts"

/** Git's own alphabet, not the one of Ascii85. */
const digits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz!#$%&()*+-;<=>?@^_`{|}~"
const lineLengths = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"

const encodeWord = (word: number) => {
  let text = ""
  for (let rest = word, place = 0; place < 5; place++, rest = Math.floor(rest / 85)) text = digits[rest % 85] + text
  return text
}

const encodeLine = (bytes: Buffer) => {
  const padded = Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)])
  const words = Array.from({ length: padded.length / 4 }, (_, place) => encodeWord(padded.readUInt32BE(place * 4)))
  return `${lineLengths[bytes.length - 1]}${words.join("")}\n`
}

const encode = (content: Buffer) => {
  const packed = deflateSync(content)
  const count = Math.ceil(packed.length / lineLengths.length)
  const lines = Array.from({ length: count }, (_, place) =>
    encodeLine(packed.subarray(place * lineLengths.length, (place + 1) * lineLengths.length)),
  )
  return `GIT binary patch\nliteral ${content.length}\n${lines.join("")}\n`
}

/** The new content of a file, from a hunk that holds the whole file. */
const contentAfter = (hunk: string) => {
  const lines: Array<string> = []
  let isNew = false
  for (const line of hunk.split("\n").slice(1, -1)) {
    if (line.startsWith("\\")) {
      if (isNew) lines.push(lines.pop()!.slice(0, -1))
      continue
    }
    isNew = !line.startsWith("-")
    if (isNew) lines.push(`${line.slice(1)}\n`)
  }
  return Buffer.from(lines.join(""), "latin1")
}

/** One letter for each byte, so that nothing is lost while the patch is taken apart. */
const bytesOf = (file: string) => Buffer.from(file, "latin1")

const asBinary = (file: string) => {
  const { header, hunks } = headerAndHunks(file)
  return hunks === undefined ? file : header + encode(contentAfter(hunks))
}

const filesOf = (patch: Buffer) => splitPatch(patch.toString("latin1"))

/** Which contents a file changed from and to. */
const contentsOf = (file: string) => /\nindex [^\n]*/.exec(file)?.[0]

/**
 * The patch as text. `whole` is the same patch once more, with whole files as context and quoted file names: what isn't
 * UTF-8 is taken from there, or everything, if the files have changed in between. Both name their objects in full.
 */
export const textOfPatch = (patch: Buffer, whole: Buffer): string => {
  const short = filesOf(patch)
  const long = filesOf(whole)
  const isSame =
    short.length === long.length && short.every((file, place) => contentsOf(file) === contentsOf(long[place]!))
  return long
    .map((file, place) => {
      const preferred = bytesOf(isSame ? short[place]! : file)
      return isUtf8(preferred) ? preferred.toString("utf8") : asBinary(file)
    })
    .join("")
}
