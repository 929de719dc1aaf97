import * as Diagnostic from "../../lsp/Diagnostic.ts"

/** What a model is to mend, under a heading of its own; nothing without errors. */
export const reportErrors = (heading: string, file: string, issues: ReadonlyArray<Diagnostic.Diagnostic> = []) => {
  const report = Diagnostic.report(file, issues)
  return report && `\n\n${heading}\n${report}`
}

export const inThisFile = "LSP errors detected in this file, please fix:"
