/*
 * Labels inline code with its kind and wraps code that holds a web address in a link. Both passes
 * skip code directly inside a `pre` and change the given tree in place. They can run on the same
 * tree again: a label or link that no longer fits is taken away.
 */
import { inlineCodeKind } from "./inlineCodeKind.ts"

const linkClass = "external-link"

const urlPattern = /^https?:\/\/[^\s<>()`"']+$/

const inlineCodeIn = (root: ParentNode) =>
  [...root.querySelectorAll("code")].filter(({ parentElement }) => parentElement?.tagName !== "PRE")

/** Tells addresses and paths apart from other inline code. */
export const markInlineCode = (root: ParentNode): void => {
  for (const code of inlineCodeIn(root)) {
    const kind = inlineCodeKind(code.textContent)
    if (kind) code.dataset["inlineCodeKind"] = kind
    else delete code.dataset["inlineCodeKind"]
  }
}

/** The address that a text holds, without the punctuation behind it. */
export const codeUrl = (text: string): string | undefined => {
  const trimmed = text.trim()
  let end = trimmed.length
  while (end > 0 && "),.;!?".includes(trimmed[end - 1]!)) end -= 1
  const address = trimmed.slice(0, end)
  return urlPattern.test(address) ? URL.parse(address)?.href : undefined
}

const makeLink = () => {
  const link = document.createElement("a")
  link.className = linkClass
  link.target = "_blank"
  link.rel = "noopener noreferrer"
  return link
}

/** Lets inline code that is an address be followed. */
export const markCodeLinks = (root: ParentNode): void => {
  for (const code of inlineCodeIn(root)) {
    const url = codeUrl(code.textContent)
    const link = code.parentElement?.closest("a")
    // Only a direct parent with the class counts as a link made here. Code inside another link
    // stays as it is.
    const own = link === code.parentElement && link?.classList.contains(linkClass) ? link : undefined
    if (!url) own?.replaceWith(code)
    else if (own) own.href = url
    else if (!link) {
      const made = makeLink()
      made.href = url
      // The link goes in first: a link that already held the code couldn't replace it.
      code.replaceWith(made)
      made.append(code)
    }
  }
}
