/** Where the JSON schema of the configuration format is published. */
export const schemaAddress = "https://tessaret.ai/config.json"

/** Writes the address into a document that lacks it, for the sake of editors, and leaves the rest as it is. */
export const withSchemaAddress = (text: string): string =>
  text.replace(
    /^(\s*)\{(\s*\})?/,
    (_, before: string, empty = "") => `${before}{\n  "$schema": "${schemaAddress}"${empty ? `\n}` : ","}`,
  )
