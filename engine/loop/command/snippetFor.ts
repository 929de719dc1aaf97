/**
 * Puts a command's arguments into a line for the shell. They travel as environment variables, and the line only names
 * these: whatever the user typed or pasted, the shell never reads it as a part of the line.
 */
import { Effect } from "effect"
import type { Node } from "web-tree-sitter"
import * as Shell from "../../project/shell/Shell.ts"
import { parse } from "../../tool/shell/parse.ts"
import type { CommandArguments } from "./CommandArguments.ts"

interface Language {
  /** A variable as an argument of its own. */
  readonly word: (variable: string) => string
  /** The same within texts and the like, by their names in the grammar. */
  readonly within: Readonly<Record<string, (variable: string, written: string) => string>>
}

const posix: Language = {
  word: (variable) => `"$${variable}"`,
  within: {
    string: (variable) => `""$${variable}""`,
    raw_string: (variable) => `'"$${variable}"'`,
    ansi_c_string: (variable) => `'"$${variable}"$'`,
    heredoc_body: (variable) => `\${${variable}}`,
    variable_assignment: (variable) => `"$${variable}"`,
  },
}

const powerShell: Language = {
  word: (variable) => `$env:${variable}`,
  within: {
    expandable_string_literal: (variable) => `\${env:${variable}}`,
    // There is no way out of such a text.
    verbatim_string_characters: (_, written) => written,
  },
}

/** Commands within a text have words again. */
const nested = new Set(["command_substitution", "process_substitution", "sub_expression"])

const surroundings = (root: Node, index: number, { within }: Language) => {
  for (let node = root.descendantForIndex(index, index + 1); node && !nested.has(node.type); node = node.parent)
    if (Object.hasOwn(within, node.type)) return within[node.type]
  return undefined
}

/** This shell reads variables as a part of the line, too. What means something to it is left out. */
const harmless = (text: string) => text.replace(/["%!^&|<>()\r\n]/g, " ")

export const snippetFor = Effect.fnUntraced(function* (command: string, { fillWith }: CommandArguments, shell: string) {
  if (Shell.name(shell) === "cmd") return { line: fillWith(command, ({ words }) => harmless(words.join(" "))), env: {} }
  const language = Shell.ps(shell) ? powerShell : posix
  const root = yield* parse(command, Shell.ps(shell))
  const env: Record<string, string> = {}
  const variableFor = (value: string) => {
    const name = `TESSARET_ARGUMENT_${Object.keys(env).length + 1}`
    env[name] = value
    return name
  }
  const line = fillWith(command, ({ words, whole, written, index }) => {
    const refer = surroundings(root, index, language)
    return refer ? refer(variableFor(whole), written) : words.map((word) => language.word(variableFor(word))).join(" ")
  })
  return { line, env }
}, Effect.scoped)
