import {
  createHighlighterCore,
  getTokenStyleObject,
  type GrammarState,
  type HighlighterCore,
  stringifyTokenStyle,
} from "shiki/core"
import { createJavaScriptRegexEngine } from "shiki/engine/javascript"
import { bundledLanguages } from "shiki/langs"
import { TessaretTheme } from "../../kit/TessaretTheme.ts"
import type { CodeToken, HighlightRequest, HighlightResponse } from "../messages.ts"

/** How far a block that still grows has been highlighted for good. */
interface Progress {
  readonly language: string
  readonly text: string
  readonly grammar: GrammarState | undefined
}

const plain = "text"

/** Nobody reads the colours of a longer line, which would keep the worker and the page busy for seconds. */
const longestLine = 5000
let highlighter: Promise<HighlighterCore> | undefined

const getHighlighter = () =>
  (highlighter ??= createHighlighterCore({
    themes: [TessaretTheme as never],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  }))

/** Loads the grammar of a language. One that nobody knows is plain text. */
const requireLanguage = async (name: string) => {
  const known = name.toLowerCase()
  if (!Object.hasOwn(bundledLanguages, known)) return plain
  await (await getHighlighter()).loadLanguage(bundledLanguages[known as keyof typeof bundledLanguages])
  return known
}

interface Highlighted {
  readonly tokens: readonly CodeToken[]
  readonly grammar: GrammarState | undefined
}

/** The tokens spell the code exactly, line ends included. */
const tokenize = async (code: string, language: string, grammarState?: GrammarState): Promise<Highlighted> => {
  if (code === "") return { tokens: [], grammar: grammarState }
  if (language === plain) return { tokens: [[code, ""]], grammar: undefined }
  const lineEnds = code.match(/\r?\n/g) ?? []
  // An empty last line would count as one more for the grammar.
  const { tokens: lines, grammarState: grammar } = (await getHighlighter()).codeToTokens(code.replace(/\r?\n$/, ""), {
    lang: language,
    theme: TessaretTheme.name,
    tokenizeMaxLineLength: longestLine,
    ...(grammarState && { grammarState }),
  })
  const tokens = lines.flatMap((line, index): readonly CodeToken[] => [
    ...line.map((token): CodeToken => [token.content, stringifyTokenStyle(getTokenStyleObject(token))]),
    ...(lineEnds[index] ? [[lineEnds[index], ""] as const] : []),
  ])
  return { tokens, grammar }
}

export const highlightCode = async (code: string, language: string): Promise<readonly CodeToken[]> =>
  (await tokenize(code, await requireLanguage(language))).tokens

/** Highlights blocks that grow: whole lines once, and the last one as often as it changes. */
export const createStreamingHighlighter = () => {
  const blocks = new Map<string, Progress>()
  return {
    highlight: async ({ key, text, language: wanted, complete }: HighlightRequest) => {
      const language = await requireLanguage(wanted)
      const known = blocks.get(key)
      const progress = known?.language === language && text.startsWith(known.text) ? known : undefined
      const done = progress?.text ?? ""
      const end = complete ? text.length : text.lastIndexOf("\n") + 1
      const stable = await tokenize(text.slice(done.length, end), language, progress?.grammar)
      const unstable = await tokenize(text.slice(end), language, stable.grammar)
      if (complete) blocks.delete(key)
      else blocks.set(key, { language, text: text.slice(0, end), grammar: stable.grammar })
      return {
        reset: !progress,
        language: wanted,
        stable: stable.tokens,
        unstable: unstable.tokens,
      } satisfies Partial<HighlightResponse>
    },
    dispose: (key: string): void => void blocks.delete(key),
  }
}
