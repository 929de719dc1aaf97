/** Agents and modes written as markdown files: settings in the front matter, the prompt below. */
import { Cause, Exit } from "effect"
import * as ConfigParse from "./ConfigParse.ts"
import * as ConfigAgentV1 from "./document/ConfigAgentV1.ts"
import { type MarkdownEntry, markdownEntries, type Tell } from "./markdownEntries.ts"

type Agents = Readonly<Record<string, ConfigAgentV1.Info>>

const candidate = ({ name, fields, body }: MarkdownEntry) => ({ name, ...fields, prompt: body })

/** An invalid agent fails the whole load. */
export const load = async (directory: string, tell: Tell): Promise<Agents> => {
  const entries = await markdownEntries(directory, ["agent/**/*.md", "agents/**/*.md"], tell)
  return Object.fromEntries(
    entries.map((entry) => [entry.name, ConfigParse.schema(ConfigAgentV1.Info, candidate(entry), entry.file)]),
  )
}

/** Modes are primary agents whatever their files say; an invalid one is left out. */
export const loadMode = async (directory: string, tell: Tell): Promise<Agents> => {
  const entries = await markdownEntries(directory, ["mode/*.md", "modes/*.md"], tell)
  return Object.fromEntries(
    entries.flatMap((entry) => {
      const decoded = ConfigParse.decode(ConfigAgentV1.Info, candidate(entry))
      if (Exit.isSuccess(decoded)) return [[entry.name, { ...decoded.value, mode: "primary" }]]
      tell(entry.file, Cause.squash(decoded.cause))
      return []
    }),
  )
}
