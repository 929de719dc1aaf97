/** Whether the lines of a `.gitignore` leave a path out. */
import { globMatcher } from "../../../foundation/filesystem/globMatcher.ts"

interface Rule {
  readonly matches: (path: string) => boolean
  readonly onlyDirectories: boolean
  readonly ignored: boolean
}

const ruleOf = (line: string): ReadonlyArray<Rule> => {
  const text = line.replace(/(?<!\\)\s+$/, "")
  if (!text || text.startsWith("#")) return []
  const ignored = !text.startsWith("!")
  const pattern = (ignored ? text : text.slice(1)).replace(/^\\(?=[#!])/, "")
  const path = pattern.replace(/\/$/, "")
  // A pattern without a slash is for names at any depth.
  const anchored = path.includes("/") ? path.replace(/^\//, "") : `**/${path}`
  // Braces mean nothing here, and `folder/**` is only what lies in the folder.
  const glob = anchored.replace(/(?<!\\)[{}]/g, "\\$&").replace(/(?<=\/)\*\*$/, "**/*")
  return [{ matches: globMatcher(glob, { dot: true }), onlyDirectories: path !== pattern, ignored }]
}

/** The path is relative to where the rules stand, with forward slashes; that of a directory ends with one. */
export const ignoreRules = (...files: ReadonlyArray<string>): ((path: string) => boolean) => {
  const rules = files.flatMap((file) => file.split(/\r?\n/)).flatMap(ruleOf)
  const isIgnored = (path: string, isDirectory: boolean) =>
    rules.findLast((rule) => (isDirectory || !rule.onlyDirectories) && rule.matches(path))?.ignored ?? false
  return (path) => {
    const names = path.replace(/\/$/, "").split("/")
    // Nothing below an ignored directory comes back.
    return names.some((_, index) =>
      isIgnored(names.slice(0, index + 1).join("/"), index < names.length - 1 || path.endsWith("/")),
    )
  }
}
