/*
 * Frames code blocks in a `div` that carries the language as data attributes and holds a copy
 * button. A bare `pre` is swapped for a new wrapper and then moved into it, while a parent that is
 * already a wrapper is brought to the same state instead. Framing the same block again thus adds
 * no second frame and leaves one button.
 */
import { isNewLayout } from "../kit/isNewLayout.ts"
import { copyButtonSlot, type CopyLabels, createCopyButton, disposeCopyButtons } from "./copyButton.tsx"

const component = "markdown-code"

const shellLanguages: ReadonlySet<string> = new Set(["bash", "sh", "shell", "zsh", "fish", "console", "terminal"])

/**
 * A class of "hljs language-ts" gives "ts". Without a `code` child, a class or such a word in it,
 * the result is undefined.
 */
const codeLanguage = (pre: Element) =>
  /(?:^|\s)language-(\S+)/.exec(pre.querySelector("code")?.getAttribute("class") ?? "")?.[1]

const codeKind = (language: string | undefined) =>
  language && shellLanguages.has(language.toLowerCase()) ? "shell" : undefined

/**
 * An empty value deletes the attribute as well, so a wrapper that is used again keeps no language
 * from before.
 */
const setData = (element: HTMLElement, name: string, value: string | undefined) => {
  if (value) element.dataset[name] = value
  else delete element.dataset[name]
}

/** Names the language for the newer layout, which shows commands in a way of their own. */
export const applyCodeMetadata = (wrapper: HTMLElement, language: string | undefined): void => {
  const named = isNewLayout() ? language : undefined
  setData(wrapper, "language", named)
  setData(wrapper, "codeKind", codeKind(named))
}

export const createCodeWrapper = (language: string | undefined): HTMLElement => {
  const wrapper = document.createElement("div")
  wrapper.dataset["component"] = component
  applyCodeMetadata(wrapper, language)
  return wrapper
}

export const codeWrapperAround = (element: Element): HTMLElement | null =>
  element.closest<HTMLElement>(`[data-component="${component}"]`)

/** Puts a block of code into its frame, with a button that copies it. */
export const ensureCodeWrapper = (pre: Element, labels: CopyLabels): void => {
  const parent = pre.parentElement
  if (!parent) return
  if (parent.dataset["component"] === component) return completeWrapper(parent, codeLanguage(pre), labels)
  const wrapper = createCodeWrapper(codeLanguage(pre))
  // The wrapper has to take the place of `pre` first: once `pre` had been moved into it, this call
  // would try to put the wrapper into itself and throw.
  pre.replaceWith(wrapper)
  wrapper.append(pre, createCopyButton(labels))
}

/** The HTML may have brought a wrapper of its own. */
const completeWrapper = (wrapper: HTMLElement, language: string | undefined, labels: CopyLabels) => {
  applyCodeMetadata(wrapper, language)
  const [button, ...surplus] = wrapper.querySelectorAll(`[data-slot="${copyButtonSlot}"]`)
  if (!button) wrapper.append(createCopyButton(labels))
  for (const each of surplus) {
    // Removing the element alone would leave its pending or finished rendering alive.
    disposeCopyButtons(each)
    each.remove()
  }
}
