/** How rules of both generations speak of files. */
import { dirname, isAbsolute, join, resolve } from "node:path"
import { followLinks } from "../foundation/filesystem/followLinks.ts"
import { lookOf } from "../foundation/filesystem/lookOf.ts"
import * as Wildcard from "../foundation/Wildcard.ts"

/** Whether a wildcard pattern of actions means some that are done to files. */
export const concernsFiles = (action: string): boolean => ["read", "edit"].some((each) => Wildcard.match(each, action))

/**
 * Where the way to a file begins: `/notes/a`, `./notes/a` and `../notes/a` tell it themselves. A star in place of the first
 * folder stands for any, also for the root.
 */
export const startOf = (pattern: string): "told" | "anywhere" | "root" => {
  if (isAbsolute(pattern) || /^\.\.?[\\/]/.test(pattern)) return "told"
  return /^\*+[\\/]/.test(pattern) ? "anywhere" : "root"
}

/** The same pattern at the place where links lead that it names, as `/tmp` and `/etc` are on a Mac. */
const followed = (pattern: string): string => {
  const star = pattern.search(/[*?]/)
  if (star < 0) return followLinks(pattern)
  const folder = dirname(`${pattern.slice(0, star)}.`)
  return join(followLinks(folder), pattern.slice(folder.length))
}

/**
 * Tells which patterns mean the subject of an action. Tools name a file by its way from the root on, or by its whole path where
 * it lies elsewhere; rules may do either. A whole path also means what links lead there, and where its own links lead.
 */
export const matcherOf = (action: string, subject: string, root: string): ((pattern: string) => boolean) => {
  // What servers lend has an address in place of a path.
  if (!concernsFiles(action) || subject.startsWith("mcp:")) return (pattern) => Wildcard.match(subject, pattern)
  const path = resolve(root, subject)
  const paths = [path, followLinks(path)].map(lookOf)
  const name = lookOf(subject)
  const matchers = {
    told: (pattern: string) => {
      const whole = resolve(root, pattern)
      const patterns = [whole, lookOf(followed(whole))]
      return paths.some((path) => patterns.some((each) => Wildcard.match(path, each)))
    },
    anywhere: (pattern: string) => Wildcard.match(`/${name}`, pattern),
    root: (pattern: string) => Wildcard.match(name, pattern),
  }
  return (pattern) => matchers[startOf(pattern)](lookOf(pattern))
}
