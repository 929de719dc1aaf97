const indentOf = (line: string) => /^\s*/.exec(line)![0]

/**
 * Indents a new line as the file does, seen from a neighbour that the patch writes in one way and the file holds in
 * another.
 */
export const shiftLine = (added: string, neighbour: { readonly written: string; readonly found: string }): string => {
  const [written, found] = [indentOf(neighbour.written), indentOf(neighbour.found)]
  if (written === found || added.trim() === "") return added
  if (added.startsWith(written)) return found + added.slice(written.length)
  const deeper = found.length - written.length
  return deeper > 0 ? found.slice(0, deeper) + added : added.slice(Math.min(indentOf(added).length, -deeper))
}
