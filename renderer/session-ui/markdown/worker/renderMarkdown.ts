/*
 * Turns Markdown into HTML with coloured code. While marked walks the tokens it waits for
 * highlightCode, and the finished spans are kept per code token. The renderer, which runs after
 * the walk, looks them up by that same token object.
 */
import { Marked, type Token, type Tokens } from "marked"
import { TessaretTheme } from "../../kit/TessaretTheme.ts"
import type { CodeToken } from "../messages.ts"
import { escape } from "../plainText.ts"
import { highlightCode } from "./codeHighlighter.ts"

const span = ([text, style]: CodeToken) =>
  style ? `<span style="${escape(style)}">${escape(text)}</span>` : escape(text)

/**
 * The first word of the info string: `ts title="a"` gives ts, and a block without one gives an
 * empty string.
 */
const languageOf = ({ lang = "" }: Tokens.Code) => lang.split(/\s/)[0] ?? ""

/**
 * Keyed by the token object, so equal blocks don't share an entry and entries can go with their
 * tokens.
 */
const colored = new WeakMap<object, string>()

const marked = new Marked({
  gfm: true,
  async: true,
  // The renderer itself can't wait for a grammar.
  walkTokens: async (token: Token) => {
    if (token.type !== "code") return
    const code = token as Tokens.Code
    const tokens = await highlightCode(code.text, languageOf(code))
    colored.set(code, tokens.map(span).join(""))
  },
  renderer: {
    code: (token) => {
      const language = languageOf(token)
      const name = language ? ` class="language-${escape(language)}"` : ""
      return `<pre class="shiki ${TessaretTheme.name}"><code${name}>${colored.get(token)}</code></pre>\n`
    },
  },
})

export const renderMarkdown = async (text: string): Promise<string> => marked.parse(text)
