import { Tokenizer, TokenizerMode } from "parse5"
import TurndownService from "turndown"

export const convertHTMLToMarkdown = (html: string): string => {
  const converter = new TurndownService({
    headingStyle: "atx",
    hr: "---",
    bulletListMarker: "-",
    codeBlockStyle: "fenced",
    emDelimiter: "*",
  })
  return converter.remove(["script", "style", "meta", "link"]).turndown(html)
}

/** What stands between these tags isn't for readers. */
const skipped = new Set(["script", "style", "noscript", "iframe", "object"])

/** Inside these, tags are text. */
const modes = new Map([
  ...["style", "iframe", "noscript", "xmp", "noembed", "noframes"].map(
    (name) => [name, TokenizerMode.RAWTEXT] as const,
  ),
  ...["title", "textarea"].map((name) => [name, TokenizerMode.RCDATA] as const),
  ["script", TokenizerMode.SCRIPT_DATA],
  ["plaintext", TokenizerMode.PLAINTEXT],
])

const ignore = () => undefined

/** Reads tag by tag and builds no tree: however deep a page is nested, its length alone tells how long that takes. */
export const extractTextFromHTML = (html: string): string => {
  const pieces: Array<string> = []
  let skipping = ""
  let depth = 0
  const onText = ({ chars }: { readonly chars: string }) => {
    if (depth === 0) pieces.push(chars)
  }
  const tokenizer = new Tokenizer(
    {},
    {
      onStartTag: ({ tagName }) => {
        tokenizer.state = modes.get(tagName) ?? tokenizer.state
        if (depth === 0 && skipped.has(tagName)) skipping = tagName
        if (tagName === skipping) depth++
      },
      onEndTag: ({ tagName }) => {
        if (tagName !== skipping) return
        depth--
        if (depth === 0) skipping = ""
      },
      onCharacter: onText,
      onWhitespaceCharacter: onText,
      onNullCharacter: ignore,
      onComment: ignore,
      onDoctype: ignore,
      onEof: ignore,
    },
  )
  tokenizer.write(html, true)
  return pieces.join("").trim()
}

export const pageFormats = { markdown: convertHTMLToMarkdown, text: extractTextFromHTML }
export type PageFormat = keyof typeof pageFormats
