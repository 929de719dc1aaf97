/**
 * Git starts the programs that a repository's own configuration names: hooks, filters, a watcher of files, ways to reach a
 * server. A folder may come from anywhere, so only what the user has set up for all repositories counts.
 */

/** One entry of git's configuration, and whose it is: "system", "global", "command", "local" or "worktree". */
interface Entry {
  readonly scope: string
  readonly key: string
  readonly value: string
}

/** Which settings name a program, or let one be named, and what they are without the repository's word. */
const neutral: ReadonlyArray<readonly [key: RegExp, value: string]> = [
  [/^filter\..*\.(?:clean|smudge|process)$/s, ""],
  [/^filter\..*\.required$/s, "false"],
  [/^diff\..*\.textconv$/s, "cat"],
  [/^diff\.(?:external|.*\.command)$/s, ""],
  [/^merge\..*\.driver$/s, "false"],
  [/^core\.sshcommand$/, "ssh"],
  [/^core\.(?:askpass|alternaterefscommand)$/, ""],
  [/^credential\.(?:.*\.)?helper$/s, ""],
  [/^gpg\.(?:.*\.)?program$/s, "false"],
  [/^remote\..*\.uploadpack$/s, "git-upload-pack"],
  [/^remote\..*\.receivepack$/s, "git-receive-pack"],
  [/^submodule\.recurse$/, "false"],
  [/^submodule\..*\.update$/s, "none"],
]

const always = { "core.fsmonitor": "false", "core.hooksPath": "/dev/null" }

/** What `git config --list --show-scope -z` prints. */
const entriesOf = (printed: string): ReadonlyArray<Entry> => {
  const parts = printed.split("\0")
  return parts.flatMap((scope, place) => {
    if (place % 2 === 1 || parts[place + 1] === undefined) return []
    const [key = "", ...value] = parts[place + 1]!.split("\n")
    return [{ scope, key, value: value.join("\n") }]
  })
}

const isOfRepository = ({ scope }: Entry) => scope === "local" || scope === "worktree"

/** The settings that overrule those of the repository, in order. */
export const ownPrograms = (printed: string): ReadonlyArray<readonly [key: string, value: string]> => {
  const entries = entriesOf(printed)
  const users = entries.filter((entry) => !isOfRepository(entry))
  const foreign = new Set(entries.filter(isOfRepository).map(({ key }) => key))
  const overruled = [...foreign].flatMap((key) => {
    const value = neutral.find(([pattern]) => pattern.test(key))?.[1]
    if (value === undefined) return []
    const own = users.filter((entry) => entry.key === key).map((entry) => [key, entry.value] as const)
    // An empty helper takes back those before it.
    if (key.endsWith(".helper")) return [[key, ""] as const, ...own]
    return [own.at(-1) ?? ([key, value] as const)]
  })
  // The one protocol that is a command line. Git refuses it unless somebody has allowed it.
  const isExtAllowed = users.findLast(({ key }) => key === "protocol.ext.allow")?.value ?? "never"
  const protocols = [...foreign].some((key) => key.startsWith("protocol."))
    ? [["protocol.ext.allow", isExtAllowed] as const]
    : []
  return [...Object.entries(always), ...overruled, ...protocols]
}

/** The same as variables for git, which takes them after all files. Names in keys may hold any character. */
export const asVariables = (
  settings: ReadonlyArray<readonly [key: string, value: string]>,
  before = Number(process.env["GIT_CONFIG_COUNT"] ?? 0),
): Readonly<Record<string, string>> =>
  Object.fromEntries([
    ["GIT_CONFIG_COUNT", String(before + settings.length)],
    ...settings.flatMap(([key, value], place) => [
      [`GIT_CONFIG_KEY_${before + place}`, key],
      [`GIT_CONFIG_VALUE_${before + place}`, value],
    ]),
  ])
