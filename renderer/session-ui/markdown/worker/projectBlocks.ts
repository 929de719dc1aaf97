import { marked, type Token, type Tokens } from "marked"
import remend from "remend"
import type { ProjectedBlock } from "../messages.ts"

const isFenced = (token: Token): token is Tokens.Code => token.type === "code" && /^ {0,3}(```|~~~)/.test(token.raw)

/** The last fence of the block has to be as long as its first. */
const isClosed = (raw: string) => {
  const fence = /^ {0,3}(`{3,}|~{3,})/.exec(raw)?.[1] ?? ""
  const last = raw.trimEnd().split("\n").slice(1).at(-1)?.trim() ?? ""
  return last.startsWith(fence) && /^(`+|~+)$/.test(last)
}

const codeBlock = ({ raw, text, lang }: Tokens.Code, live: boolean): ProjectedBlock => {
  const [language = ""] = (lang ?? "").split(/\s/)
  return { raw, src: text, mode: "code", complete: !live || isClosed(raw), ...(language && { language }) }
}

/** Blank lines belong to what stands above them. */
const withoutSpaces = (tokens: readonly Token[]): readonly Token[] =>
  tokens.reduce<Token[]>((all, token) => {
    const last = all.at(-1)
    if (token.type === "space" && last) all[all.length - 1] = { ...last, raw: last.raw + token.raw }
    else all.push(token)
    return all
  }, [])

/**
 * Splits a text so that only what grows has to be rendered again. The end of a text that still grows is completed: an
 * open `**` makes its words bold at once.
 */
export const projectBlocks = (text: string, live: boolean): readonly ProjectedBlock[] => {
  if (text === "") return []
  const tokens = marked.lexer(text)
  // Links that are explained elsewhere need the whole text, which is there at last.
  if (!live && Object.keys(tokens.links).length > 0) return [{ raw: text, src: text, mode: "full" }]
  const blocks = withoutSpaces(tokens)
  return blocks.map((token, index) => {
    if (isFenced(token)) return codeBlock(token, live && index === blocks.length - 1)
    const { raw } = token
    const isGrowing = live && index === blocks.length - 1
    return isGrowing ? { raw, src: remend(raw), mode: "live" } : { raw, src: raw, mode: "block" }
  })
}

/** The end of a block may still come to be part of the next, but not of more. */
const unsettled = 2

/** Splits texts that grow. What stood there before isn't read again: long texts would keep the worker from all else. */
export const createProjector = () => {
  const known = new Map<string, readonly ProjectedBlock[]>()
  return {
    project: (key: string, text: string, live: boolean): readonly ProjectedBlock[] => {
      const settled = live ? (known.get(key)?.slice(0, -unsettled) ?? []) : []
      const beginning = settled.map(({ raw }) => raw).join("")
      const blocks = text.startsWith(beginning)
        ? [...settled, ...projectBlocks(text.slice(beginning.length), live)]
        : projectBlocks(text, live)
      known.set(key, blocks)
      return blocks
    },
    dispose: (key: string): void => void known.delete(key),
  }
}
