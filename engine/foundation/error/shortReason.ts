/** The beginning of a reason that is longer than it helps, and how much is missing. */
export const shortReason = (reason: string, limit: number, mark = "…"): string => {
  const more = reason.length - limit
  return more > 0 ? `${reason.slice(0, limit)}${mark} (${more} more chars)` : reason
}
