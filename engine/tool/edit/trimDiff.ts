const isShown = (line: string) => /^[-+ ]/.test(line) && !/^(---|\+\+\+)/.test(line)

/** Takes the indentation away that all lines of a diff share, so that deeply nested code is easy to look at. */
export const trimDiff = (diff: string): string => {
  const lines = diff.split("\n")
  const indents = lines
    .filter((line) => isShown(line) && line.slice(1).trim() !== "")
    .map((line) => line.slice(1).search(/\S/))
  const shared = indents.reduce((least, indent) => Math.min(least, indent), Infinity)
  if (shared === 0 || shared === Infinity) return diff
  return lines.map((line) => (isShown(line) ? line.charAt(0) + line.slice(1 + shared) : line)).join("\n")
}
