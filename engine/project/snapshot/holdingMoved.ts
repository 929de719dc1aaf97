import { Effect } from "effect"
import { type Entry, objectOf } from "./entriesOf.ts"
import type { Git } from "./indexGit.ts"
import type { Homeless, WaysBack } from "./mergeBack.ts"

const linesOf = Effect.fnUntraced(function* (git: Git, entries: ReadonlyArray<Entry>) {
  const stdin = entries.map((entry) => (entry === undefined ? "" : `${objectOf(entry)}\n`)).join("")
  const { stdout } = yield* git(["cat-file", "--batch="], { stdin })
  const lines = stdout.toString("latin1").split("\n")
  return new Set(lines.filter((line) => line.trim() !== ""))
})

/**
 * An agent may have moved lines out of files that can't come back, since others have put something else there. Tells which
 * files have to stay as they are, for these lines lie nowhere else.
 */
export const holdingMoved = Effect.fnUntraced(function* (
  git: Git,
  { present, absent, current, homeless }: WaysBack,
  unwritten: ReadonlyArray<string>,
) {
  const lost = [...homeless, ...unwritten.map((path): Homeless => ({ path, entry: present.get(path)! }))]
  if (lost.length === 0) return []
  const written = [...present].filter(([path]) => !unwritten.includes(path)).map(([, entry]) => entry)
  const there = yield* linesOf(git, [...written, ...lost.flatMap(({ path, agents }) => [current.get(path), agents])])
  const were = yield* linesOf(
    git,
    lost.map(({ entry }) => entry),
  )
  const missing = [...were].filter((line) => !there.has(line))
  const isHolding = (path: string) =>
    Effect.map(linesOf(git, [current.get(path)]), (lines) => missing.some((line) => lines.has(line)))
  return yield* Effect.filter([...absent, ...present.keys()], isHolding)
})
