/*
 * Brings one child of a container in line with a rendered block. Code goes to `updateCodeBlock`;
 * anything else is built and decorated in a detached `div`, which is then appended, morphed into
 * the current child, or put in place of one that shows code. A child whose key and hash both match
 * is left alone.
 */
import morphdom from "morphdom"
import { isNewLayout } from "../kit/isNewLayout.ts"
import { labelBlock, showsCode } from "./blockElement.ts"
import { ensureCodeWrapper } from "./codeWrapper.ts"
import { copyButtonSlot, type CopyLabels, disposeCopyButtons } from "./copyButton.tsx"
import { markCodeLinks, markInlineCode } from "./markInlineCode.ts"
import type { RenderedBlock } from "./RenderedMarkdown.ts"
import { updateCodeBlock } from "./updateCodeBlock.ts"

const decorate = (root: HTMLElement, labels: CopyLabels) => {
  for (const pre of root.querySelectorAll("pre")) ensureCodeWrapper(pre, labels)
  if (!isNewLayout()) return
  markInlineCode(root)
  markCodeLinks(root)
}

const isCopyButton = ({ dataset }: HTMLElement) => dataset["slot"] === copyButtonSlot

/** Changes only what differs, so that selected words and pressed buttons stay. */
const morph = (element: HTMLElement, wanted: HTMLElement) => {
  morphdom(element, wanted, {
    // False leaves the element and all below it untouched, so a copy button that is already there
    // keeps its state.
    onBeforeElUpdated: (from, to) => !(isCopyButton(from) && isCopyButton(to)) && !from.isEqualNode(to),
    onBeforeNodeDiscarded: (node) => {
      if (node instanceof Element) disposeCopyButtons(node)
      return true
    },
  })
  // Those that are still here were only needed for the comparison.
  disposeCopyButtons(wanted)
}

/** Has the container's child at the index show the block. */
export const updateBlock = (container: HTMLElement, index: number, block: RenderedBlock, labels: CopyLabels): void => {
  const current = container.children[index] as HTMLElement | undefined
  if (block.mode === "code") return updateCodeBlock(container, current, block, labels)
  if (current?.dataset["markdownKey"] === block.key && current.dataset["markdownHash"] === block.hash) return
  const fresh = document.createElement("div")
  labelBlock(fresh, block)
  fresh.innerHTML = block.html
  // This has to come before the comparison, or morphdom would remove the wrappers and links of the
  // current element as leftovers.
  decorate(fresh, labels)
  if (!current) return container.append(fresh)
  if (!showsCode(current)) return morph(current, fresh)
  disposeCopyButtons(current)
  current.replaceWith(fresh)
}
