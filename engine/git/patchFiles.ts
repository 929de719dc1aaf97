/** The patches of many files, as few commands as possible, and bounded in all. */
import { Effect } from "effect"
import { emptyPatch } from "./emptyPatch.ts"
import type * as Git from "./Git.ts"
import { nameInPatch } from "./nameInPatch.ts"
import { PATCH_CONTEXT_LINES } from "./patchOptions.ts"
import { splitPatch } from "./splitPatch.ts"

const MAX_PATCH_BYTES = 10_000_000
const MAX_TOTAL_PATCH_BYTES = 10_000_000

export interface Wanted {
  /** Where to look for tracked changes. */
  readonly directory: string
  /** Where the paths of the files lead from. */
  readonly worktree: string
  /** What to compare with; nothing before the first commit. */
  readonly ref: string | undefined
  readonly context: number | undefined
  readonly tracked: ReadonlyArray<Git.FileStatus>
  readonly files: ReadonlyArray<Git.FileStatus>
}

interface Batch {
  readonly patches: ReadonlyMap<string, string>
  /** Whether some patches are missing, for there were too many. */
  readonly capped: boolean
}

const batchOf = ({ text, truncated }: Git.Patch, files: ReadonlyArray<Git.FileStatus>): Batch => {
  const patches = new Map<string, string>()
  const complete = splitPatch(text).slice(0, truncated ? -1 : undefined)
  for (const [place, patch] of complete.entries()) {
    const file = nameInPatch(patch) ?? files[place]?.file
    if (file !== undefined) patches.set(file, (patches.get(file) ?? "") + patch)
  }
  return { patches, capped: truncated }
}

const isNew = ({ code }: Git.FileStatus) => code === "??"

const nothing: Git.Patch = { text: "", truncated: false }

/** One patch for each of `files`. Past the limit they are empty. */
export const patchFiles = Effect.fnUntraced(function* (git: Git.Interface, wanted: Wanted) {
  const { directory, worktree, ref, context = PATCH_CONTEXT_LINES, tracked, files } = wanted
  const options = { context, maxOutputBytes: MAX_PATCH_BYTES }
  const all = { context, maxOutputBytes: MAX_TOTAL_PATCH_BYTES }

  // Before the first commit, every file is as new as those that git doesn't know.
  const created = ref === undefined ? files : files.filter(isNew)
  const paths = created.map(({ file }) => file)
  const changes = ref === undefined || tracked.length === 0 ? nothing : yield* git.patchAll(directory, ref, all)
  const creations = created.length === 0 ? nothing : yield* git.patchAllUntracked(worktree, paths, all)
  const [old, young] = [batchOf(changes, tracked), batchOf(creations, created)]

  const patchOf = Effect.fnUntraced(function* (item: Git.FileStatus) {
    const { file } = item
    const isCreated = ref === undefined || isNew(item)
    const found = (isCreated ? young : old).patches.get(file)
    if (found !== undefined) return found
    if (!isCreated && old.capped) return emptyPatch(file)
    const { text } = isCreated
      ? yield* git.patchUntracked(worktree, file, options)
      : yield* git.patch(worktree, ref, file, options)
    return text || emptyPatch(file)
  })

  let room = MAX_TOTAL_PATCH_BYTES
  return yield* Effect.forEach(files, (item) =>
    Effect.gen(function* () {
      const patch = room > 0 ? yield* patchOf(item) : undefined
      const size = patch === undefined ? Infinity : Buffer.byteLength(patch)
      const fits = size <= room
      room = fits ? room - size : 0
      return fits ? patch! : emptyPatch(item.file)
    }),
  )
})
