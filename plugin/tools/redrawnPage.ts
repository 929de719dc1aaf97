import type { BeautifySlideLock } from "@vantelo/contracts/beautify"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { PAGE_COMPATIBILITY } from "@vantelo/desktop/lifecycle/tools/presentationTools"
import { childrenOf, parseSvg, svgText } from "@vantelo/desktop/runtime/svg/SvgDocument"
import { comparePage } from "@vantelo/desktop/workflows/beautify/comparePage"
import type { PluginServices } from "../PluginServices.ts"
import type { AdoptedPage } from "./adoptPictures.ts"
import { linkWords } from "./linkWords.ts"

/**
 * The page with the notes of the slide that it takes the place of, and hidden where that was. Refuses one that has lost
 * something: at the export nobody could mend it any more.
 */
export const redrawnPage = async (
  { beautify: { artifacts, dazUrezid } }: PluginServices,
  project: ProjectSnapshot,
  pageNumber: number,
  { svg, pictures }: AdoptedPage,
  signal: AbortSignal,
): Promise<string> => {
  const slide = (await artifacts.loadLock(project))?.slides[pageNumber - 1]
  if (!slide) throw new Error("Beautify content lock is missing")
  const words = await dazUrezid.readPage({ project, svg, pageNumber, signal })
  const complaints = comparePage(slide, { words, pictures })
  if (complaints.length > 0) throw new Error(PAGE_COMPATIBILITY + complaints.join("; "))
  return withUnseenParts(svg, slide)
}

const MARK = "data-pptx-notes"
const HIDDEN = "data-pptx-hidden"

/** What belongs to a slide and stands nowhere on it. */
const withUnseenParts = (svg: string, { notes, hidden, links = [] }: BeautifySlideLock): string => {
  const document = parseSvg(svg)
  const root = document.documentElement!
  if (hidden) root.setAttribute(HIDDEN, "")
  else root.removeAttribute(HIDDEN)
  for (const child of childrenOf(root)) {
    if (child.localName === "metadata" && child.hasAttribute(MARK)) root.removeChild(child)
  }
  if (notes) {
    const metadata = document.createElementNS(root.namespaceURI, "metadata")
    metadata.setAttribute(MARK, "")
    metadata.appendChild(document.createTextNode(notes.replaceAll(/[^\P{Cc}\n]+/gu, " ")))
    root.insertBefore(metadata, root.firstChild)
  }
  for (const link of links) linkWords(root, link)
  return svgText(document)
}
