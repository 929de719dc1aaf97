/*
 * Draws a code block as one `span` per token and, while the block grows, replaces only the spans
 * from the first changed token on. A weak map holds what each element last showed. That record has
 * to match the children of `code`, because they are kept or removed by its counts. A block with
 * another key gets a new wrapper and copy button in place of the old element.
 */
import { TessaretTheme } from "../kit/TessaretTheme.ts"
import { labelBlock, showsCode } from "./blockElement.ts"
import { applyCodeMetadata, codeWrapperAround, createCodeWrapper } from "./codeWrapper.ts"
import { type CopyLabels, createCopyButton, disposeCopyButtons } from "./copyButton.tsx"
import type { CodeToken } from "./messages.ts"
import type { RenderedCode } from "./RenderedMarkdown.ts"

/** What an element shows of its block. */
interface DrawnTokens {
  readonly language: string
  readonly generation: number
  readonly stableCount: number
  readonly unstable: readonly CodeToken[]
  readonly raw: string
}

const renderedCodeTokens = new WeakMap<Element, DrawnTokens>()

const remember = (element: Element, { language, generation, stable, unstable, raw }: RenderedCode) =>
  renderedCodeTokens.set(element, { language, generation, stableCount: stable.length, unstable, raw })

/**
 * The old counts are of use only if the text has merely grown and no stable token was taken back.
 * False also tells the compiler that `previous` is there.
 */
const shouldResetCodeTokens = (previous: DrawnTokens | undefined, next: RenderedCode): previous is undefined =>
  !previous ||
  previous.language !== next.language ||
  previous.generation !== next.generation ||
  previous.stableCount > next.stable.length ||
  !next.raw.startsWith(previous.raw)

const sameToken = (one: CodeToken, other: CodeToken | undefined) => one[0] === other?.[0] && one[1] === other[1]

const createTokenSpan = ([text, style]: CodeToken) => {
  const span = document.createElement("span")
  if (style) span.style.cssText = style
  span.textContent = text
  return span
}

/** Replaces the tokens from the first one on that has changed. */
const updateTokens = (code: HTMLElement, drawn: DrawnTokens | undefined, block: RenderedCode) => {
  const isReset = shouldResetCodeTokens(drawn, block)
  const stableCount = isReset ? 0 : drawn.stableCount
  const prior = isReset ? [] : drawn.unstable
  // Tokens that have become stable since are compared with the old unstable ones. Say three stable
  // tokens and unstable `a b` are drawn, and now `a` is stable and `c` unstable: the tail is `a
  // c`, `same` is 1, four spans stay and `c` is appended.
  const tail = [...block.stable.slice(stableCount), ...block.unstable]
  const changed = prior.findIndex((token, index) => !sameToken(token, tail[index]))
  // Without a difference all old spans stay. A tail that is shorter than `prior` does count as
  // one, as a missing token equals none.
  const same = changed < 0 ? prior.length : changed
  while (code.childNodes.length > stableCount + same) code.lastChild!.remove()
  code.append(...tail.slice(same).map(createTokenSpan))
}

const classOf = ({ language }: RenderedCode) => `language-${language}`

const update = (element: HTMLElement, block: RenderedCode) => {
  const code = element.querySelector("code")!
  applyCodeMetadata(codeWrapperAround(code)!, block.language)
  code.className = classOf(block)
  updateTokens(code, renderedCodeTokens.get(element), block)
}

const build = (target: HTMLElement, block: RenderedCode, labels: CopyLabels) => {
  const wrapper = createCodeWrapper(block.language)
  const pre = document.createElement("pre")
  pre.className = `shiki ${TessaretTheme.name}`
  const code = document.createElement("code")
  code.className = classOf(block)
  code.append(...[...block.stable, ...block.unstable].map(createTokenSpan))
  pre.append(code)
  wrapper.append(pre, createCopyButton(labels))
  target.append(wrapper)
}

/** Shows a block of code in place of the current element, or in it if it is the same block. */
export const updateCodeBlock = (
  container: HTMLElement,
  current: HTMLElement | undefined,
  block: RenderedCode,
  labels: CopyLabels,
): void => {
  const isSame = current && showsCode(current) && current.dataset["markdownKey"] === block.key
  const target = isSame ? current : document.createElement("div")
  labelBlock(target, block)
  if (isSame) update(target, block)
  else build(target, block, labels)
  // Has to follow `update`, which still needs the record of what was drawn before.
  remember(target, block)
  if (!current) return container.append(target)
  if (isSame) return
  disposeCopyButtons(current)
  current.replaceWith(target)
}
