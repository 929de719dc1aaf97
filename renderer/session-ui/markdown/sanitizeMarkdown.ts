import createSanitizer from "dompurify"

const tags = `
  p br hr h1 h2 h3 h4 h5 h6 blockquote ul ol li details summary table thead tbody tr th td
  a strong b em i del s sub sup kbd code pre span div input img
`
const attributes = "href title class start type checked disabled align src alt style"

const wordsIn = (text: string) => text.trim().split(/\s+/)

/** As the colours of code are written, and nothing that could load something or cover the page. */
const harmlessStyle = /^(?:(?:color|font-style|font-weight|text-decoration):[\w() -]+;?)*$/

const isWebAddress = (address: string) => /^https?:\/\//i.test(address)

const openOutside = (link: Element) => {
  if (!isWebAddress(link.getAttribute("href") ?? "")) return
  link.setAttribute("target", "_blank")
  link.setAttribute("rel", "noopener noreferrer")
}

/**
 * A picture from elsewhere becomes a link: to load it would tell its server whatever the model has written into its
 * address.
 */
const pictureAsLink = (picture: Element) => {
  const address = picture.getAttribute("src") ?? ""
  if (address.startsWith("data:")) return
  const name = picture.getAttribute("alt") || address
  const replacement = document.createElement(isWebAddress(address) && !picture.closest("a") ? "a" : "span")
  replacement.textContent = name
  if (replacement.tagName === "A") {
    replacement.setAttribute("href", address)
    openOutside(replacement)
  }
  picture.replaceWith(replacement)
}

const sanitizer = createSanitizer(window)

sanitizer.addHook("uponSanitizeAttribute", (_, data) => {
  if (data.attrName === "style" && !harmlessStyle.test(data.attrValue)) data.keepAttr = false
})

sanitizer.setConfig({
  ALLOWED_TAGS: wordsIn(tags),
  ALLOWED_ATTR: wordsIn(attributes),
  ADD_URI_SAFE_ATTR: ["type", "start", "align"],
  ALLOWED_URI_REGEXP: /^(?:https?:|mailto:|#)/i,
  ALLOW_DATA_ATTR: false,
  RETURN_DOM_FRAGMENT: true,
})

/** Leaves of a model's HTML what markdown is made of. */
export const sanitizeMarkdown = (html: string): string => {
  // It returns what its settings ask for, which its types don't know.
  const content = sanitizer.sanitize(html) as unknown as DocumentFragment
  for (const field of content.querySelectorAll("input:not([type=checkbox])")) field.remove()
  for (const picture of content.querySelectorAll("img")) pictureAsLink(picture)
  for (const link of content.querySelectorAll("a")) openOutside(link)
  // In the document of the page, pictures would load.
  const holder = content.ownerDocument.createElement("div")
  holder.append(content)
  return holder.innerHTML
}
