/** A line's commands as the shell itself tells them apart, by where they begin. The grammar takes some of them for text. */
import type { Kind } from "./ShellID.ts"
import { simpleCommands } from "./simpleCommands.ts"

/** What stands between separators that aren't quoted. */
const separated: Readonly<Record<Exclude<Kind, "bash">, RegExp>> = {
  cmd: /(?:"[^"\n]*"?|\^[^]|[^&|()\n"^])+/g,
  pwsh: /(?:"(?:`[^]|[^"`])*"?|'[^']*'?|`[^]|[^;&|(){}\n"'`])+/g,
  powershell: /(?:"(?:`[^]|[^"`])*"?|'[^']*'?|`[^]|[^;&|(){}\n"'`])+/g,
}

export const pieces = (line: string, kind: Kind, shell: string): ReadonlyMap<number, string> => {
  if (kind === "bash") return simpleCommands(line, shell)
  const found = [...line.matchAll(separated[kind])].filter(([text]) => text.trim() !== "")
  return new Map(found.map(({ 0: text, index }) => [index + text.search(/\S/), text.trim()]))
}
