import * as ConfigMarkdown from "../../config/ConfigMarkdown.ts"

/** Puts names after an `@` in quotes: then they are words like any others. */
export const quoteReferences = (text: string, names: ReadonlyArray<string | undefined>): string =>
  ConfigMarkdown.files(text)
    .filter(({ reference }) => names.includes(reference))
    .reduceRight(
      (quoted, { match, index }) => `${quoted.slice(0, index)}\`${match}\`${quoted.slice(index + match.length)}`,
      text,
    )
