/** Turns a command's template into a prompt. */
import { Effect } from "effect"
import * as ConfigMarkdown from "../../config/ConfigMarkdown.ts"
import * as CommandArguments from "./CommandArguments.ts"

export interface Prompt {
  readonly text: string
  /** What the user wrote of it: only there do names of files mean that they are to be read. */
  readonly own: string
}

export interface Template {
  readonly text: string
  /** The user wrote it, so it may run commands. */
  readonly isOwn: boolean
}

export type RunSnippet = (command: string, args: CommandArguments.CommandArguments) => Effect.Effect<string>

/** The arguments are never read as a part of the template, and neither is what commands print. */
export const expandTemplate = Effect.fnUntraced(function* (
  { text: template, isOwn }: Template,
  typed: string,
  runSnippet: RunSnippet,
): Effect.fn.Return<Prompt> {
  const args = CommandArguments.make(template, typed)
  const snippets = isOwn ? ConfigMarkdown.shell(template) : []
  const outputs = yield* Effect.forEach(snippets, ({ command }) => runSnippet(command, args), {
    concurrency: "unbounded",
  })
  const ends = snippets.map(({ match, index }) => index + match.length)
  const texts = [0, ...ends].map((start, place) => args.fill(template.slice(start, snippets[place]?.index)))
  const whole = texts.map((text, place) => text + (outputs[place] ?? "")).join("") + args.rest
  return { text: whole.trim(), own: isOwn ? texts.join(" ") + args.rest : typed }
})
