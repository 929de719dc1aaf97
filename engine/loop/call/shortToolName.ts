import { createHash } from "node:crypto"

/** Providers refuse a request with a longer one. */
const LONGEST = 64

/** What a model calls a tool. Tools of other servers carry long names, and those that begin alike stay apart. */
export const shortToolName = (name: string): string => {
  if (name.length <= LONGEST) return name
  const mark = createHash("sha256").update(name).digest("hex").slice(0, 8)
  return `${name.slice(0, LONGEST - mark.length - 1)}_${mark}`
}
