/** A word as it can name the kind of a page: "Two Columns" is "two-columns". */
export const pageRoleOf = (written: string): string => {
  const plain = written
    .trim()
    .toLowerCase()
    .replaceAll(/[^a-z0-9_-]+/g, "-")
    .replaceAll(/^[^a-z]+|-+$/g, "")
  return plain.slice(0, 40) || "content"
}
