import { copyButtonsIn, type CopyLabels, disposeCopyButtons, isCopied, setCopyState } from "./copyButton.tsx"
import type { RenderedBlock } from "./RenderedMarkdown.ts"
import { setupCodeCopy } from "./setupCodeCopy.ts"
import { updateBlock } from "./updateBlock.ts"

type Draw = (shown: readonly [blocks: readonly RenderedBlock[], labels: CopyLabels]) => void

interface BlockDrawing {
  readonly attach: (element: HTMLElement) => void
  readonly draw: Draw
  readonly end: () => void
}

/** Keeps the elements of a view as its blocks are. */
export const createBlockDrawing = (labels: () => CopyLabels, disposeCode: (key: string) => void): BlockDrawing => {
  let root!: HTMLElement
  let endCopying: (() => void) | undefined
  let shownCode: ReadonlySet<string> = new Set()

  const showCode = (keys: ReadonlySet<string>) => {
    for (const key of shownCode) if (!keys.has(key)) disposeCode(key)
    shownCode = keys
  }

  return {
    attach: (element) => {
      root = element
    },
    draw: ([blocks, texts]) => {
      showCode(new Set(blocks.flatMap(({ mode, key }) => (mode === "code" ? [key] : []))))
      for (const [index, block] of blocks.entries()) updateBlock(root, index, block, texts)
      while (root.children.length > blocks.length) {
        disposeCopyButtons(root.lastElementChild!)
        root.lastElementChild!.remove()
      }
      for (const button of copyButtonsIn(root)) setCopyState(button, texts, isCopied(button))
      endCopying ??= setupCodeCopy(root, labels)
    },
    end: () => {
      endCopying?.()
      showCode(new Set())
    },
  }
}
