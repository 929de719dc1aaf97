import type { StandardSourceFailureCode } from "@vantelo/contracts/projectSource"

/** Why a document can't be read. Its record keeps the code. */
export class SourceParserError extends Error {
  override readonly name = "SourceParserError"
  readonly code: StandardSourceFailureCode

  constructor(code: StandardSourceFailureCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}
