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
  readonly code?: number | string | undefined
  readonly source?: string | undefined
}

export const MAX_PER_FILE = 20

/** A linter can find something in each line of a file that no person has written. */
const mostFindings = 1000

const isPosition = (value: Partial<Position> | null | undefined) =>
  typeof value?.line === "number" && typeof value.character === "number"

const isDiagnostic = (value: Partial<Diagnostic> | null): value is Diagnostic =>
  typeof value?.message === "string" && isPosition(value.range?.start) && isPosition(value.range?.end)

/** What a server has sent, without what only looks like it: that would break whoever reads it later. */
export const diagnosticsIn = (list: unknown): ReadonlyArray<Diagnostic> => {
  const found = Array.isArray(list) ? list.filter(isDiagnostic) : []
  if (found.length <= mostFindings) return found
  const [errors, others] = [true, false].map((isError) => found.filter(({ severity }) => (severity === 1) === isError))
  return [...(errors ?? []), ...(others ?? [])].slice(0, mostFindings)
}

const words = ["ERROR", "ERROR", "WARN", "INFO", "HINT"]

export const pretty = ({ range: { start }, message, severity = 1 }: Diagnostic): string =>
  `${words[severity] ?? "ERROR"} [${start.line + 1}:${start.character + 1}] ${message}`

/** The errors of a file as a model reads them; an empty text if there are none. */
export const report = (file: string, issues: ReadonlyArray<Diagnostic>): string => {
  const errors = issues.filter(({ severity }) => severity === 1)
  if (errors.length === 0) return ""
  const more = errors.length - MAX_PER_FILE
  return [
    `<diagnostics file="${file}">`,
    ...errors.slice(0, MAX_PER_FILE).map(pretty),
    ...(more > 0 ? [`... and ${more} more`] : []),
    "</diagnostics>",
  ].join("\n")
}
