/** What language servers say about a file. */

export interface Position {
  /** Both count from 0. */
  readonly line: number
  readonly character: number
}

export interface Diagnostic {
  readonly range: { readonly start: Position; readonly end: Position }
  readonly message: string
  /** 1 is an error, 4 a hint. */
  readonly severity?: number | undefined
}

export const MAX_PER_FILE = 20

const lineOf = ({ range: { start }, message }: Diagnostic) =>
  `ERROR [${start.line + 1}:${start.character + 1}] ${message}`

/** The errors of a file as a model reads them; an empty text if there are none. */
export const report = (file: string, issues: ReadonlyArray<Diagnostic>): string => {
  const errors = issues.filter(({ severity }) => severity === 1)
  if (errors.length === 0) return ""
  const more = errors.length - MAX_PER_FILE
  return [
    `<diagnostics file="${file}">`,
    ...errors.slice(0, MAX_PER_FILE).map(lineOf),
    ...(more > 0 ? [`... and ${more} more`] : []),
    "</diagnostics>",
  ].join("\n")
}
