import { readFile } from "node:fs/promises"
import { extname } from "node:path"

const mediaTypes: Readonly<Record<string, string>> = {
  ".css": "text/css; charset=utf-8",
  ".gif": "image/gif",
  ".html": "text/html; charset=utf-8",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".mp4": "video/mp4",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
}

/** Answers with a file, or with the part of it that a `range` header names. Fails without such a file. */
export const readPageFile = async (path: string, range: string | null): Promise<Response> => {
  const content = await readFile(path)
  const facts = {
    "content-type": mediaTypes[extname(path).toLowerCase()] ?? "application/octet-stream",
    "accept-ranges": "bytes",
    // The browser knows the files under another address after each start, and would never find what it kept.
    "cache-control": "no-store",
  }
  const size = content.length
  const part = partIn(range, size)
  if (!part) return new Response(content, { headers: { ...facts, "content-length": `${size}` } })
  const { start, end } = part
  if (start >= end)
    return new Response(null, { status: 416, headers: { ...facts, "content-range": `bytes */${size}` } })
  const place = { "content-length": `${end - start}`, "content-range": `bytes ${start}-${end - 1}/${size}` }
  return new Response(content.subarray(start, end), { status: 206, headers: { ...facts, ...place } })
}

/** Undefined where the whole file is the right answer, also to a range that makes no sense. */
const partIn = (range: string | null, size: number) => {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(range ?? "") ?? []
  if (first === "") return last === "" ? undefined : { start: Math.max(0, size - Number(last)), end: size }
  if (last !== "" && Number(last) < Number(first)) return undefined
  return { start: Number(first), end: last === "" ? size : Math.min(Number(last) + 1, size) }
}
