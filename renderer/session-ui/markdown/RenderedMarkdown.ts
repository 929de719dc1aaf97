import { checksum } from "./checksum.ts"
import { getCachedMarkdown } from "./markdownCache.ts"
import type { CodeToken, MarkdownProjection, ProjectedBlock } from "./messages.ts"
import { fallback } from "./plainText.ts"

interface Rendered {
  /** Its identity in the page. */
  readonly key: string
  readonly mode: ProjectedBlock["mode"]
  readonly raw: string
  /** A change has the block drawn anew. */
  readonly hash: string
}

export interface RenderedHtml extends Rendered {
  readonly mode: Exclude<ProjectedBlock["mode"], "code">
  readonly html: string
}

export interface RenderedCode extends Rendered {
  readonly mode: "code"
  readonly complete: boolean
  readonly language: string
  readonly generation: number
  readonly stable: readonly CodeToken[]
  readonly unstable: readonly CodeToken[]
}

export type RenderedBlock = RenderedHtml | RenderedCode

export interface RenderedMarkdown {
  readonly text: string
  readonly blocks: readonly RenderedBlock[]
}

export const completedProjection = (text: string): MarkdownProjection => ({
  text,
  blocks: [{ raw: text, src: text, mode: "full" }],
})

export const pendingProjection = (text: string): MarkdownProjection => ({
  text,
  blocks: text === "" ? [] : [{ raw: text, src: text, mode: "live" }],
})

/** Two views of one text never share the keys of their blocks. */
export const markdownBlockKey = (owner: string, cacheKey: string | undefined, index: number, mode: string): string =>
  cacheKey ? `${owner}:${cacheKey}:${index}:${mode}` : `${owner}:block:${index}`

/** What views of the same text have in common. */
export const markdownCacheKey = (base: string | undefined, index: number, mode: string): string | undefined =>
  base && `${base}:${index}:${mode}`

const initialKey = "initial"

/** The whole text as it is, where nothing better is known. */
export const plainResult = (text: string, key: string): RenderedMarkdown => ({
  text,
  blocks: [{ key, mode: "full", raw: text, hash: checksum(text) ?? "", html: fallback(text) }],
})

/** What was rendered before for another view of this text, or else its words. */
export const initialResult = (
  text: string,
  cacheKey: string | undefined,
  projection: MarkdownProjection,
  owner: string,
): RenderedMarkdown => {
  if (text === "") return { text, blocks: [] }
  const base = cacheKey || checksum(text)
  const blocks = projection.blocks.flatMap(({ mode, raw }, index): readonly RenderedBlock[] => {
    const key = markdownCacheKey(base, index, mode)
    const cached = key && mode !== "code" ? getCachedMarkdown(key) : undefined
    if (!cached || cached.raw !== raw || mode === "code") return []
    return [{ key: `${owner}:${key}`, mode, raw, hash: cached.hash, html: cached.html }]
  })
  const isKnown = blocks.length > 0 && blocks.length === projection.blocks.length
  return isKnown ? { text, blocks } : plainResult(text, initialKey)
}

/**
 * Whether a block may stay as it was drawn until its text has been rendered again. One that grew may, and so may the end
 * of a text when something new has begun below it.
 */
export const canReusePendingBlock = (current: RenderedBlock | undefined, next: ProjectedBlock): boolean => {
  if (!current) return false
  if (current.mode === "live" && next.mode !== "code") return next.raw.startsWith(current.raw)
  if (current.mode !== next.mode) return false
  return next.mode === "code" ? next.raw.startsWith(current.raw) : next.raw === current.raw
}

const placeholder = (block: ProjectedBlock, key: string): RenderedBlock => {
  const { raw, src, mode } = block
  const hash = String(raw.length)
  if (mode !== "code") return { key, mode, raw, hash, html: fallback(src) }
  const { language = "text", complete = false } = block
  return { key, mode, raw, hash, complete, language, generation: 0, stable: [], unstable: [[src, ""]] }
}

/** What to show while the newest text is being rendered. */
export const pendingBlocks = (
  result: RenderedMarkdown,
  projection: MarkdownProjection,
  cacheKey: string | undefined,
  owner: string,
): readonly RenderedBlock[] => {
  if (result.text === projection.text) return result.blocks
  const isPlain = result.blocks.length === 1 && result.blocks[0]?.key === initialKey
  return projection.blocks.map((block, index) => {
    const current = isPlain ? undefined : result.blocks[index]
    if (current && canReusePendingBlock(current, block)) return current
    return placeholder(block, markdownBlockKey(owner, cacheKey, index, block.mode))
  })
}
