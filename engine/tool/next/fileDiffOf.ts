import type { FileChange, FileDiff } from "../../git/FileDiff.ts"
import { diffOf } from "../edit/compareTexts.ts"

export const fileDiffOf = (file: string, status: FileChange, before: string, after: string): FileDiff => {
  const { diff: patch, additions, deletions } = diffOf(file, before, after)
  return { file, patch, status, additions, deletions }
}
