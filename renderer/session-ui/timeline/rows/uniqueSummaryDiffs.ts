import type { SnapshotFileDiff } from "@vantelo/engine/client/operations"

/** What a turn has changed, one entry for each file: its last one counts, and keeps its place. */
export const uniqueSummaryDiffs = (diffs: readonly SnapshotFileDiff[] | undefined): readonly SnapshotFileDiff[] => {
  const named = (diffs ?? []).filter(({ file }) => typeof file === "string")
  const last = new Map(named.map(({ file }, index) => [file, index]))
  return named.filter(({ file }, index) => last.get(file) === index)
}
