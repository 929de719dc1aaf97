import type { DocumentSymbol } from "../../lsp/DocumentSymbol.ts"

/** A stretch of a file, as the read tool takes it. */
export interface Lines {
  readonly offset?: number
  readonly limit?: number
}

/** Where the declaration ends that begins on this line; otherwise the line itself. */
const endOf = (line: number, symbols: ReadonlyArray<DocumentSymbol>) =>
  symbols
    .map(({ range, location }) => range ?? location?.range)
    .find((range) => line !== 0 && range?.start.line === line)?.end.line ?? line

const numberIn = (url: URL, name: string) => {
  const number = Number.parseInt(url.searchParams.get(name) ?? "", 10)
  return Number.isNaN(number) ? undefined : number
}

/** A single line, which may stand for a whole declaration. */
export const isOneLine = (url: URL): boolean => {
  const start = numberIn(url, "start")
  return start !== undefined && start === numberIn(url, "end")
}

/** `file:///a.ts?start=10&end=20` */
export const linesIn = (url: URL, symbols: ReadonlyArray<DocumentSymbol>): Lines => {
  const start = numberIn(url, "start")
  if (start === undefined) return {}
  const end = isOneLine(url) ? endOf(start, symbols) : numberIn(url, "end")
  const offset = Math.max(start, 1)
  return { offset, ...(end && { limit: end - (offset - 1) }) }
}
