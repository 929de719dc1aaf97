const piecesOf = (path: string) => {
  let end = path.length
  while (end > 0 && "/\\".includes(path[end - 1]!)) end -= 1
  return path.slice(0, end).split(/[/\\]/)
}

/** The last piece of a path. */
export const getFilename = (path: string | undefined): string => (path ? (piecesOf(path).at(-1) ?? "") : "")

/** The folders above the last piece, with a slash behind each. */
export const getDirectory = (path: string | undefined): string =>
  path ? `${piecesOf(path).slice(0, -1).join("/")}/` : ""
