import { parsePatch, type StructuredPatch } from "diff"

/** Both texts of a file, whole. */
interface Contents {
  readonly before: string
  readonly after: string
}

/** The first file of a patch. A text that is no patch has none. */
export const firstFileOf = (patch: string): StructuredPatch | undefined => {
  try {
    return parsePatch(patch)[0]
  } catch {
    return undefined
  }
}

export const isNamed = ({ index, oldFileName, newFileName }: StructuredPatch): boolean =>
  Boolean(index || oldFileName || newFileName)

/** Written so by tools that put the whole file into the patch. */
const hasWholeFileHeader = (patch: string) =>
  patch.startsWith("diff --git ") || /^--- .*\t\r?\n\+\+\+ .*\t\r?(?:\n|$)/m.test(patch)

const withoutLineEnd = (lines: string[]) => {
  const last = lines.pop()
  if (last !== undefined) lines.push(last.replace(/\n$/, ""))
}

const contentsOf = (hunkLines: readonly string[]): Contents | undefined => {
  const before: string[] = []
  const after: string[] = []
  const sides: Readonly<Record<string, readonly string[][]>> = { "-": [before], "+": [after], " ": [before, after] }
  let last: readonly string[][] = []
  for (const line of hunkLines) {
    if (line.startsWith("\\")) {
      last.forEach(withoutLineEnd)
      continue
    }
    const texts = sides[line.slice(0, 1)]
    if (!texts) return undefined
    for (const text of texts) text.push(`${line.slice(1)}\n`)
    last = texts
  }
  return { before: before.join(""), after: after.join("") }
}

/** What the file held before and after, if the patch shows all of it. */
export const completePatchContents = (patch: string): Contents | undefined => {
  const file = firstFileOf(patch)
  if (!file || !isNamed(file) || !hasWholeFileHeader(patch)) return undefined
  const [hunk, ...others] = file.hunks
  if (!hunk || others.length > 0 || hunk.oldStart > 1 || hunk.newStart > 1) return undefined
  return contentsOf(hunk.lines)
}
