/*
 * Turns the projected blocks of a text into rendered ones: code goes to the highlighting worker,
 * other blocks are parsed there and then sanitized. Results are reused from two places, the map of
 * this renderer, which returns the very same object, and the shared markdown cache, which only
 * spares the parsing. Failed highlighting costs a code block its colours, whereas a failed parse
 * turns the whole text into a plain result.
 */
import { checksum } from "./checksum.ts"
import { getCachedMarkdown, touchCachedMarkdown } from "./markdownCache.ts"
import { disposeStreamingCode, highlightStreamingCode, parseMarkdown } from "./markdownWorker.ts"
import {
  MarkdownWorkerDisposedError,
  MarkdownWorkerSupersededError,
  MarkdownWorkerUnavailableError,
} from "./markdownWorkerErrors.ts"
import type { MarkdownProjection, ProjectedBlock } from "./messages.ts"
import {
  markdownBlockKey,
  markdownCacheKey,
  plainResult,
  type RenderedBlock,
  type RenderedCode,
  type RenderedMarkdown,
} from "./RenderedMarkdown.ts"
import { sanitizeMarkdown } from "./sanitizeMarkdown.ts"

const expected = [MarkdownWorkerDisposedError, MarkdownWorkerSupersededError, MarkdownWorkerUnavailableError]

/** A worker that has broken under one request is there anew for the next. */
const twice = async <Result>(ask: () => Promise<Result>): Promise<Result> => {
  // Expected errors are passed on at once, as asking again can't help a request that was
  // superseded or disposed of. Any other error gets one more try, whose own failure reaches the
  // caller.
  try {
    return await ask()
  } catch (error) {
    if (expected.some((kind) => error instanceof kind)) throw error
    return ask()
  }
}

const highlight = async (text: string, language: string, key: string, complete: boolean) => {
  try {
    return { ...(await twice(() => highlightStreamingCode(key, text, language, complete))), isHighlighted: true }
  } catch (error) {
    if (!expected.some((kind) => error instanceof kind)) {
      console.error("Markdown highlighting worker failed", error)
    }
    // The whole text becomes one unstable token without a style. With `isHighlighted` false it
    // isn't kept as finished, so the next rendering asks for colours again.
    return { language, generation: 0, stable: [], unstable: [[text, ""] as const], isHighlighted: false }
  }
}

/** Renders the blocks of one view. What has been rendered before stays the same block, which isn't drawn again. */
export const createBlockRenderer = (owner: string) => {
  /** By their keys. */
  const finished = new Map<string, RenderedBlock>()

  const renderCode = async (block: ProjectedBlock, key: string): Promise<RenderedCode> => {
    const { raw, src, language: wanted = "text", complete = false } = block
    const { language, generation, stable, unstable, isHighlighted } = await highlight(src, wanted, key, complete)
    const hash = String(raw.length)
    const rendered = { key, mode: "code", raw, hash, complete, language, generation, stable, unstable } as const
    // Code that may still grow, or that has no colours yet, must not be kept, or `render` would go
    // on returning it.
    if (complete && isHighlighted) finished.set(key, rendered)
    return rendered
  }

  const renderHtml = async (raw: string, src: string, cacheKey: string | undefined) => {
    const cached = cacheKey ? getCachedMarkdown(cacheKey) : undefined
    // The cache key comes from a position and not from the block's own text, so an entry counts
    // only if its raw text is the same.
    const isKnown = cached?.raw === raw
    const hash = isKnown ? cached.hash : checksum(raw)
    const html = isKnown ? cached.html : sanitizeMarkdown(await twice(() => parseMarkdown(src)))
    // Empty text has no checksum; it is therefore not cached and gets an empty hash.
    if (cacheKey && hash) touchCachedMarkdown(cacheKey, { raw, hash, html })
    return { hash: hash ?? "", html }
  }

  const render = async ({ text, blocks }: MarkdownProjection, cacheKey?: string): Promise<RenderedMarkdown> => {
    // An empty `cacheKey` counts as none. The base stays undefined only if the text is empty too.
    const base = cacheKey || checksum(text)
    const renderBlock = async (block: ProjectedBlock, index: number): Promise<RenderedBlock> => {
      const { raw, src, mode } = block
      const key = markdownBlockKey(owner, cacheKey, index, mode)
      const known = finished.get(key)
      // The same text isn't enough for code: what is kept was complete, so a block that is open
      // again is rendered anew.
      if (known?.raw === raw && known.mode === mode && (mode !== "code" || block.complete)) return known
      if (mode === "code") return renderCode(block, key)
      const rendered = { key, mode, raw, ...(await renderHtml(raw, src, markdownCacheKey(base, index, mode))) }
      finished.set(key, rendered)
      return rendered
    }
    try {
      // The blocks are rendered side by side but keep their order, and one rejection fails them
      // all.
      return { text, blocks: await Promise.all(blocks.map(renderBlock)) }
    } catch {
      return plainResult(text, base ?? "fallback")
    }
  }

  return {
    render,
    disposeCode: (key: string): void => {
      finished.delete(key)
      disposeStreamingCode(key)
    },
  }
}
