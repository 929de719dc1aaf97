/** Commands written as markdown files: settings in the front matter, the template below. */
import { Cause, Exit } from "effect"
import { InvalidError } from "./ConfigErrorV1.ts"
import * as ConfigParse from "./ConfigParse.ts"
import * as ConfigCommandV1 from "./document/ConfigCommandV1.ts"
import { type MarkdownEntry, markdownEntries, type Tell } from "./markdownEntries.ts"

const decode = ({ file, fields, body }: MarkdownEntry): ConfigCommandV1.Info => {
  const decoded = ConfigParse.decode(ConfigCommandV1.Info, { ...fields, template: body })
  if (Exit.isSuccess(decoded)) return decoded.value
  const cause = Cause.squash(decoded.cause)
  throw new InvalidError({ path: file, message: cause instanceof Error ? cause.message : String(cause) }, { cause })
}

/** An invalid command fails the whole load. */
export const load = async (directory: string, tell: Tell): Promise<Readonly<Record<string, ConfigCommandV1.Info>>> => {
  const entries = await markdownEntries(directory, ["command/**/*.md", "commands/**/*.md"], tell)
  return Object.fromEntries(entries.map((entry) => [entry.name, decode(entry)]))
}
