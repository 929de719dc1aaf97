/** Takes the output of `git diff` apart. */

/** One text for each file. No line of a file can look like the start of the next, for each has a sign before it. */
export const splitPatch = (patch: string): ReadonlyArray<string> =>
  patch.split(/(?<![^\n])(?=diff --git )/).filter((file) => file.startsWith("diff --git "))

/** Where the header ends and the lines of the file begin. Those can look like this themselves, so the first one counts. */
const names = /\n--- [^\n]*\n\+\+\+ [^\n]*\n/

/** The header without the names, and what changed. There are no hunks for a binary file, or when only the mode changed. */
export const headerAndHunks = (file: string): { readonly header: string; readonly hunks: string | undefined } => {
  const found = names.exec(file)
  return found
    ? { header: `${file.slice(0, found.index)}\n`, hunks: file.slice(found.index + found[0].length) }
    : { header: file, hunks: undefined }
}
