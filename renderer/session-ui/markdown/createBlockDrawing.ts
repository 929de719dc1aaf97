import { copyButtonsIn, type CopyLabels, disposeCopyButtons, isCopied, setCopyState } from "./copyButton.tsx"
import type { RenderedBlock } from "./RenderedMarkdown.ts"
import { setupCodeCopy } from "./setupCodeCopy.ts"
import { updateBlock } from "./updateBlock.ts"

interface BlockDrawing {
  readonly attach: (element: HTMLElement) => void
  readonly draw: (blocks: readonly RenderedBlock[]) => void
  readonly label: (labels: CopyLabels) => void
  readonly end: () => void
}

/** In milliseconds. The rest of a frame is for the browser's own part. */
const drawingTime = 10

/**
 * Keeps the elements of a view as its blocks are. What comes faster than frames is drawn once, and what would take too
 * long for one frame goes on in the next.
 */
export const createBlockDrawing = (labels: () => CopyLabels, disposeCode: (key: string) => void): BlockDrawing => {
  let root!: HTMLElement
  let endCopying: (() => void) | undefined
  let wanted: readonly RenderedBlock[] = []
  const shown: RenderedBlock[] = []
  let shownCode: ReadonlySet<string> = new Set()
  let frame: number | undefined

  const showCode = (keys: ReadonlySet<string>) => {
    for (const key of shownCode) if (!keys.has(key)) disposeCode(key)
    shownCode = keys
  }

  const removeSurplus = () => {
    while (root.children.length > wanted.length) {
      disposeCopyButtons(root.lastElementChild!)
      root.lastElementChild!.remove()
    }
    shown.length = wanted.length
  }

  const drawNow = () => {
    frame = undefined
    const end = performance.now() + drawingTime
    for (const [index, block] of wanted.entries()) {
      if (block === shown[index]) continue
      if (performance.now() > end) return drawSoon()
      updateBlock(root, index, block, labels())
      shown[index] = block
    }
    removeSurplus()
  }
  const drawSoon = () => {
    frame ??= requestAnimationFrame(drawNow)
  }

  return {
    attach: (element) => {
      root = element
    },
    draw: (blocks) => {
      wanted = blocks
      showCode(new Set(blocks.flatMap(({ mode, key }) => (mode === "code" ? [key] : []))))
      if (shown.length === 0) drawNow()
      else drawSoon()
      endCopying ??= setupCodeCopy(root, labels)
    },
    label: (texts) => {
      for (const button of copyButtonsIn(root)) setCopyState(button, texts, isCopied(button))
    },
    end: () => {
      if (frame !== undefined) cancelAnimationFrame(frame)
      endCopying?.()
      showCode(new Set())
    },
  }
}
