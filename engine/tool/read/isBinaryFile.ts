import { extname } from "node:path"
import { decodeText, wideEncodingOf } from "../../foundation/filesystem/decodeText.ts"

const extensions = new Set(
  [
    ["zip", "tar", "gz", "7z", "jar", "war"],
    ["exe", "dll", "so", "class", "obj", "o", "a", "lib", "wasm", "pyc", "pyo"],
    ["doc", "docx", "xls", "xlsx", "ppt", "pptx", "odt", "ods", "odp"],
    ["bin", "dat"],
  ].flatMap((names) => names.map((name) => `.${name}`)),
)

/** No text holds these, but for a few stray ones. */
const isControl = (byte: number) => byte < 9 || (byte > 13 && byte < 32)

/** A file may have millions of lines, each of which is looked at: a filter would copy them all. */
const countControls = (bytes: Uint8Array) => {
  let count = 0
  for (const byte of bytes) if (isControl(byte)) count++
  return count
}

/** Goes by the name and by the first bytes. */
export const isBinaryFile = (path: string, beginning: Uint8Array): boolean => {
  if (extensions.has(extname(path).toLowerCase())) return true
  const bytes = wideEncodingOf(beginning) ? Buffer.from(decodeText(beginning)) : beginning
  return bytes.includes(0) || countControls(bytes) > bytes.length * 0.3
}
