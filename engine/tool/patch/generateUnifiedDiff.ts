/** Compares two texts line by line where they stand, for callers that only want to see what differs. */
export const generateUnifiedDiff = (before: string, after: string): string => {
  if (before === after) return ""
  const [old, now] = [before.split("\n"), after.split("\n")]
  const written = (mark: string, line: string) => (line === "" ? [] : [mark + line])
  const lines = Array.from({ length: Math.max(old.length, now.length) }, (_, index) => {
    const [a, b] = [old[index] ?? "", now[index] ?? ""]
    return a === b ? written(" ", a) : [...written("-", a), ...written("+", b)]
  })
  return ["@@ -1 +1 @@", ...lines.flat()].map((line) => `${line}\n`).join("")
}
