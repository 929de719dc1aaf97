/** What the user typed after a command's name, and where it goes in the command's template. */

const numbered = /\$(\d+)/g
const everything = "$ARGUMENTS"
const anyPlace = /\$(?:(\d+)|ARGUMENTS)/g

const token = /\[Image\s+\d+\]|"[^"]*"|'[^']*'|[^\s"']+/gi

/** As shells take words: what touches is one word, and quotes keep spaces in it. */
const shellWord = /(?:[^\s"']|"[^"]*"|'[^']*'|["'])+/g

/** A place in a line, and what belongs there. */
export interface Place {
  readonly words: ReadonlyArray<string>
  /** All of it as one text. */
  readonly whole: string
  readonly written: string
  readonly index: number
}

export interface CommandArguments {
  /** A text with the arguments in their places. */
  readonly fill: (text: string) => string
  readonly fillWith: (line: string, refer: (place: Place) => string) => string
  /** What follows a template that has no place for them. */
  readonly rest: string
}

/** The places of a template, for clients. */
export const hints = (template: string): ReadonlyArray<string> => [
  ...[...new Set(template.match(numbered))].toSorted(),
  ...(template.includes(everything) ? [everything] : []),
]

export const make = (template: string, text: string): CommandArguments => {
  const tokens = (text.match(token) ?? []).map((each) => each.replace(/^["']|["']$/g, ""))
  const last = Math.max(...[...template.matchAll(numbered)].map(([, number]) => Number(number)))
  /** The last place takes all that is left. */
  const wordsAt = (number: number) => tokens.slice(Math.max(number - 1, 0), number === last ? undefined : number)

  return {
    fill: (part) =>
      part
        .replace(numbered, (_, number: string) => wordsAt(Number(number)).join(" "))
        .replaceAll(everything, () => text),

    fillWith: (line, refer) =>
      line.replace(anyPlace, (written, number: string | undefined, index: number) => {
        const words =
          number === undefined
            ? (text.match(shellWord) ?? []).map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, "$1$2"))
            : wordsAt(Number(number))
        return refer({ words, whole: number === undefined ? text : words.join(" "), written, index })
      }),

    rest: hints(template).length === 0 && text.trim() !== "" ? `\n\n${text}` : "",
  }
}
