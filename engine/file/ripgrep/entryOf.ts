import type { Entry } from "../FileSystemMatch.ts"

const forward = (path: string) => (process.platform === "win32" ? path.replaceAll("\\", "/") : path)

/** A file, from its path as ripgrep prints it. */
export const entryOf = (path: string): Entry => ({ path: forward(path).replace(/^(?:\.\/)*\/*/, ""), type: "file" })
