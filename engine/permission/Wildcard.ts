/**
 * The patterns of permission rules: `*` stands for any run of characters, `?` for one. Import it as a namespace:
 * `Wildcard.match("git push", "git *")`.
 */
const onWindows = process.platform === "win32"

const withSlashes = (text: string) => text.replaceAll("\\", "/")

const expression = (pattern: string) =>
  withSlashes(pattern)
    .replace(/[.+^${}()|[\]]/g, "\\$&")
    .replaceAll("*", ".*")
    .replaceAll("?", ".")
    .replace(/ \.\*$/, "( .*)?")
    .replace(/(\.\*)+/g, ".*")

/** Whether the whole text matches. `ls *` matches `ls` too. Only Windows ignores letter case. */
export const match = (text: string, pattern: string, ignoreCase = onWindows): boolean =>
  new RegExp(`^${expression(pattern)}$`, ignoreCase ? "si" : "s").test(withSlashes(text))

/** The shortest first, so that the last match is the most specific one. */
const bySpecificity = ([a]: readonly [string, unknown], [b]: readonly [string, unknown]) =>
  a.length - b.length || (a < b ? -1 : 1)

const mostSpecific = <A>(patterns: Readonly<Record<string, A>>, matches: (pattern: string) => boolean): A | undefined =>
  Object.entries(patterns)
    .toSorted(bySpecificity)
    .findLast(([pattern]) => matches(pattern))?.[1]

/** The value of the longest pattern that matches. */
export const all = <A>(text: string, patterns: Readonly<Record<string, A>>): A | undefined =>
  mostSpecific(patterns, (pattern) => match(text, pattern))

export interface Command {
  readonly head: string
  readonly tail: ReadonlyArray<string>
}

/** The same for a command and patterns of several words: `git push` also matches `git -C folder push`. */
export const allStructured = <A>({ head, tail }: Command, patterns: Readonly<Record<string, A>>): A | undefined =>
  mostSpecific(patterns, (pattern) => {
    const [first = "", ...rest] = pattern.split(/\s+/)
    return match(head, first) && matchSequence(tail, rest)
  })

/** Whether the patterns match some of the items, in order. Others may stand between and after them. */
export const matchSequence = (items: ReadonlyArray<string>, patterns: ReadonlyArray<string>): boolean => {
  let position = 0
  return patterns
    .filter((pattern) => pattern !== "*")
    .every((pattern) => {
      const found = items.findIndex((item, index) => index >= position && match(item, pattern))
      position = found + 1
      return found >= 0
    })
}
