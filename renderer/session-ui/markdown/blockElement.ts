import type { RenderedBlock } from "./RenderedMarkdown.ts"

/** Marks an element as that of a block. It takes no part in the layout: what it holds stands right in the view. */
export const labelBlock = (element: HTMLElement, block: RenderedBlock): void => {
  element.dataset["markdownBlock"] = ""
  element.dataset["markdownKey"] = block.key
  element.dataset["markdownHash"] = block.hash
  if (block.mode === "code") element.dataset["markdownComplete"] = String(block.complete)
  element.style.display = "contents"
}

export const showsCode = ({ dataset }: HTMLElement): boolean => dataset["markdownComplete"] !== undefined
