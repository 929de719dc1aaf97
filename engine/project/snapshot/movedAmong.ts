import { Effect } from "effect"
import { nulSeparated } from "../../git/runGit.ts"
import { entriesAt, type Entries, rowsOf } from "./entriesOf.ts"
import { treeOf } from "./indexGit.ts"
import type { WaysBack } from "./mergeBack.ts"
import { onSnapshots, type SnapshotRepository } from "./SnapshotRepository.ts"

/** Which of these files git takes for others under new names, by their old ones: at least half of their content is the same. */
const renamed = Effect.fnUntraced(function* (repository: SnapshotRepository, from: Entries, to: Entries) {
  const [before, after] = yield* Effect.forEach([from, to], (files) => treeOf(repository, rowsOf(files)))
  const options = ["-r", "-z", "-M", "--no-rename-empty", "--diff-filter=R", "--name-status"]
  const { stdout } = yield* onSnapshots(repository, ["diff-tree", ...options, before!, after!])
  const names = nulSeparated(stdout)
  return new Map(names.flatMap((name, index) => (index % 3 === 2 ? [[names[index - 1]!, name] as const] : [])))
})

/**
 * An agent may have moved a file whose old place others have taken since, or where it can't be written. Tells which of those
 * that have to go are such files: their content lies nowhere else.
 */
export const movedAmong = Effect.fnUntraced(function* (
  repository: SnapshotRepository,
  { present, absent, current, homeless }: WaysBack,
  unwritten: ReadonlyArray<string>,
) {
  const lost = new Map([...homeless, ...entriesAt(present, unwritten)])
  if (absent.length === 0 || lost.size === 0) return []
  // Editors write a file anew where it was, with nearly the same content.
  const inPlace = Array.from(entriesAt(current, lost.keys()), ([path, entry]) => [`now/${path}`, entry] as const)
  const found = yield* renamed(repository, lost, new Map(inPlace))
  const missing = new Map([...lost].filter(([path]) => !found.has(path)))
  return [...(yield* renamed(repository, missing, entriesAt(current, absent))).values()]
})
