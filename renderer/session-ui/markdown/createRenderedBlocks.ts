import { createEffect, createMemo, createSignal, untrack } from "solid-js"
import { disposeMarkdownProjection, projectMarkdown } from "./markdownWorker.ts"
import { MarkdownWorkerDisposedError, MarkdownWorkerSupersededError } from "./markdownWorkerErrors.ts"
import type { MarkdownProjection } from "./messages.ts"
import {
  completedProjection,
  initialResult,
  pendingBlocks,
  pendingProjection,
  type RenderedBlock,
  type RenderedMarkdown,
} from "./RenderedMarkdown.ts"

interface Source {
  readonly text?: string | undefined
  readonly cacheKey?: string | undefined
  readonly streaming?: boolean | undefined
}

type Render = (projection: MarkdownProjection, cacheKey?: string) => Promise<RenderedMarkdown>

/** Splits a text in the worker. Nothing comes of it if a newer text has overtaken this one. */
const project = async (owner: string, text: string, live: boolean): Promise<MarkdownProjection | undefined> => {
  try {
    return await projectMarkdown(owner, text, live)
  } catch (error) {
    if (error instanceof MarkdownWorkerSupersededError || error instanceof MarkdownWorkerDisposedError) return undefined
    return completedProjection(text)
  }
}

const nextFrame = async () => new Promise((resolve) => requestAnimationFrame(resolve))

/** What there is to show of a text at every moment, while the newest is being rendered. */
export const createRenderedBlocks = (source: Source, owner: string, render: Render) => {
  const text = () => source.text ?? ""
  const first = untrack(() => (source.streaming ? pendingProjection(text()) : completedProjection(text())))
  const [projection, setProjection] = createSignal(first)
  const [result, setResult] = createSignal(untrack(() => initialResult(text(), source.cacheKey, first, owner)))
  let isOver = false
  let isStreamed = false
  let isRendering = false
  let waiting: MarkdownProjection | undefined

  // One rendering at a time and in a frame, then the newest text: while that keeps coming, none would be finished otherwise.
  const renderNext = async () => {
    if (isRendering) return
    isRendering = true
    while (waiting && !isOver) {
      const next: MarkdownProjection = waiting
      waiting = undefined
      setResult(await render(next, source.cacheKey))
      await nextFrame()
    }
    isRendering = false
  }

  const show = async (wanted: string, live: boolean) => {
    const next = isStreamed ? await project(owner, wanted, live) : completedProjection(wanted)
    if (!next || isOver) return
    setProjection(next)
    waiting = next
    await renderNext()
  }

  createEffect(
    () => [text(), source.streaming ?? false] as const,
    ([wanted, live]) => {
      // Whole texts need no blocks. One that has grown keeps those that it has.
      isStreamed ||= live
      if (wanted !== "") void show(wanted, live)
    },
  )

  const blocks = createMemo((): readonly RenderedBlock[] => {
    if (text() === "") return []
    const current = projection().text === "" ? pendingProjection(text()) : projection()
    return pendingBlocks(result(), current, source.cacheKey, owner)
  })

  return {
    blocks,
    end: (): void => {
      isOver = true
      disposeMarkdownProjection(owner)
    },
  }
}
