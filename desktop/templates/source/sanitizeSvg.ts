const silent = "metadata|title|desc|script|foreignObject"
const secretAttributes =
  /\s(?:data-name|data-pptx-shape-name|data-pptx-shape-style|data-pptx-custgeom|aria-label|on[a-z]+)\s*=\s*(?:"[^"]*"|'[^']*')/gi

/**
 * The picture of a slide without anything that it says: its author shall learn the look and not the content. `references`
 * gives the path of each picture that may be shown, by the name of its file.
 */
export const sanitizeSvg = (svg: string, references: ReadonlyMap<string, string>): string =>
  svg
    .replaceAll(/<\?xml[^]*?\?>/gi, "")
    .replaceAll(/<!DOCTYPE[^[>]*(?:\[[^]*?\])?[^>]*>/gi, "")
    .replaceAll(new RegExp(`<(${silent})\\b[^>]*/>`, "gi"), "")
    .replaceAll(new RegExp(`<(${silent})\\b[^>]*>[^]*?</(?:${silent})\\s*>`, "gi"), "")
    .replaceAll(secretAttributes, "")
    .replaceAll(/<text\b[^>]*\/>/gi, "")
    .replaceAll(/<text\b([^>]*)>[^]*?<\/text\s*>/gi, '<text$1 data-template-text="placeholder">Text placeholder</text>')
    .replaceAll(
      /\b(?:xlink:)?href\s*=\s*(?:"([^"]*)"|'([^']*)')/gi,
      (all, one: string | undefined, other: string | undefined) => {
        const reference = one ?? other ?? ""
        // Gradients and clips of the same picture.
        if (reference.startsWith("#")) return all
        const path = references.get(reference.split(/[/\\]/).at(-1)!.toLowerCase())
        return path ? `href="${path}"` : 'data-template-image="excluded"'
      },
    )
