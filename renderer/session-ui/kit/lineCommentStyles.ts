import lineCommentStyles from "./line-comment.css?inline"

export { lineCommentStyles }

/** Adds the look of line comments to the page. A constructed sheet, as the page's policy refuses inline ones. */
export const installLineCommentStyles = (): void => {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(lineCommentStyles)
  document.adoptedStyleSheets.push(sheet)
}
