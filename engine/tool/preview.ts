export type Direction = "head" | "tail"

interface Budget {
  readonly maxLines: number
  readonly maxBytes: number
}

interface Preview {
  readonly text: string
  /** How much is missing, with its unit. */
  readonly removed: string
}

/** The whole lines at one end of a text that fit the budget; nothing if all of it does. */
export const preview = (text: string, { maxLines, maxBytes }: Budget, direction: Direction): Preview | undefined => {
  const lines = text.split("\n")
  const size = Buffer.byteLength(text)
  if (lines.length <= maxLines && size <= maxBytes) return undefined

  const most = Math.min(maxLines, lines.length)
  let [kept, bytes] = [0, 0]
  while (kept < most) {
    const line = lines.at(direction === "head" ? kept : -1 - kept) ?? ""
    const cost = Buffer.byteLength(line) + (kept > 0 ? 1 : 0)
    if (bytes + cost > maxBytes) break
    bytes += cost
    kept++
  }
  const shown = direction === "head" ? lines.slice(0, kept) : lines.slice(lines.length - kept)
  return {
    text: shown.join("\n"),
    removed: kept < most ? `${size - bytes} bytes` : `${lines.length - kept} lines`,
  }
}
