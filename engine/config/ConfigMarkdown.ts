/** Markdown files of the configuration, and what the templates in them refer to. */
import * as Filesystem from "../foundation/filesystem/Filesystem.ts"
import { FrontmatterError } from "./ConfigErrorV1.ts"
import * as FrontMatter from "./FrontMatter.ts"

export { parseOption, sanitize, sanitize as fallbackSanitization } from "./FrontMatter.ts"

/** Reads a file. What can't be read of its front matter is a `FrontmatterError`. */
export const parse = async (path: string): Promise<FrontMatter.Document> => {
  const text = await Filesystem.readText(path)
  try {
    return FrontMatter.parse(text)
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : String(cause)
    throw new FrontmatterError({ path, message: `${path}: Failed to parse YAML frontmatter: ${reason}` }, { cause })
  }
}

/** `match` is the whole text that was found, `index` its position in the template. */
interface Found {
  readonly match: string
  readonly index: number
}

/** `@docs/guide.md`: not inside a word or after a backtick, and without the punctuation that ends a sentence. */
const fileReference = /(?<![\w`])@(\.?[^\s`,.]*(?:\.[^\s`,.]+)*)/g

/** A lone at sign has an empty `reference`. */
export const files = (template: string): ReadonlyArray<Found & { readonly reference: string }> =>
  [...template.matchAll(fileReference)].map(({ 0: match, 1: reference = "", index }) => ({ match, reference, index }))

const shellSnippet = /!`([^`]+)`/g

export const shell = (template: string): ReadonlyArray<Found & { readonly command: string }> =>
  [...template.matchAll(shellSnippet)].map(({ 0: match, 1: command = "", index }) => ({ match, command, index }))
