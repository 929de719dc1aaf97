/** The folders on the way to a file, the outermost first: "a" and "a/b" for "a/b/c". */
export const foldersOf = (path: string): ReadonlyArray<string> =>
  [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))
