/** A deck that a user brings along, and an independent look into the deck that is made of it. */
import { execFileSync } from "node:child_process"
import { join, resolve } from "node:path"
import { pythonExecutable } from "../runtime/testing/pythonExecutable.ts"
import { temporaryFolder } from "./temporaryFolder.ts"

const pack = resolve(import.meta.dirname, "../../runtime/daz-urezid/6.4.0/skills/daz-urezid")

const chart = (number: number) => `
  <g id="chart" data-pptx-bounds="660 160 560 420" data-pptx-replace-with="chart">
    <metadata type="application/json">{"type": "column", "categories": ["2024", "2025"], "series": [{"name": "Guests", "values": [${number}, ${number + 1}]}]}</metadata>
    <rect id="bar" x="720" y="424" width="100" height="156" fill="#2563EB"/>
  </g>`

const table = (number: number) => `
  <g id="table" data-pptx-bounds="660 160 560 200" data-pptx-replace-with="table">
    <metadata type="application/json">{"rows": [[{"text": "Region"}, {"text": "Guests"}], [{"text": "North"}, {"text": "${number}"}]]}</metadata>
    <rect id="cells" x="660" y="160" width="560" height="200" fill="#E5E7EB"/>
  </g>`

/** Each slide has a title and two lines of text, the first with a bold word. Some have a chart or a table beside them. */
const slide = (number: number) => `
<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" data-pptx-page-role="content">
  <rect id="paper" width="1280" height="720" fill="#FFFFFF"/>
  <g id="title" data-pptx-bounds="60 40 1160 80" data-pptx-placeholder="title">
    <text id="title-text" x="60" y="100" font-family="Arial" font-size="40" fill="#111111">Old title ${number}</text>
  </g>
  <g id="body" data-pptx-bounds="60 160 560 420">
    <text id="body-text" x="60" y="200" font-family="Arial" font-size="24" fill="#111111"><tspan x="60" y="200" data-paragraph-line-break="">Revenue rose <tspan font-weight="700">${number} %</tspan> in 2024</tspan><tspan x="60" y="240" data-paragraph-line-break="">Costs fell</tspan></text>
  </g>${number % 3 === 2 ? chart(number) : ""}${number % 3 === 0 ? table(number) : ""}
</svg>`

export const writeOwnDeck = (file: string, slideCount: number): void => {
  const numbers = Array.from({ length: slideCount }, (_, index) => index + 1)
  using project = temporaryFolder(
    Object.fromEntries(
      numbers.map((number) => [`svg_output/${String(number).padStart(2, "0")}_content.svg`, slide(number).trim()]),
    ),
  )
  const script = join(pack, "scripts/svg_to_pptx.py")
  execFileSync(pythonExecutable, ["-B", script, project.path, "--quick-generate", "-o", file])
}

export interface SlideInDeck {
  /** The slide's own part, byte for byte. */
  readonly xml: string
  readonly notes: string
  /** What the workbooks behind its charts hold. */
  readonly workbooks: readonly string[]
}

const reader = `
import io, json, posixpath, re, sys, zipfile
deck = zipfile.ZipFile(sys.argv[1])
def related(part):
    rels = posixpath.join(posixpath.dirname(part), "_rels", posixpath.basename(part) + ".rels")
    text = deck.read(rels).decode() if rels in deck.namelist() else ""
    for relation in re.findall("<Relationship [^>]*>", text):
        field = lambda name: re.search(name + '="([^"]*)"', relation)[1]
        target = posixpath.normpath(posixpath.join(posixpath.dirname(part), field("Target"))).lstrip("/")
        yield field("Id"), field("Type").rsplit("/", 1)[1], target
def cells(part):
    book = zipfile.ZipFile(io.BytesIO(deck.read(part)))
    return " ".join(book.read(name).decode() for name in book.namelist() if "sheet" in name or "Strings" in name)
slides, main = [], "ppt/presentation.xml"
parts = {name: target for name, kind, target in related(main)}
for name in re.findall('<p:sldId [^>]*r:id="([^"]*)"', deck.read(main).decode()):
    own = list(related(parts[name]))
    charts = [target for _, kind, target in own if kind == "chart"]
    slides.append({
        "xml": deck.read(parts[name]).decode(),
        "notes": " ".join(deck.read(target).decode() for _, kind, target in own if kind == "notesSlide"),
        "workbooks": [cells(target) for chart in charts for _, kind, target in related(chart) if kind == "package"],
    })
json.dump(slides, sys.stdout)`

/** In the order in which they are shown. */
export const readSlides = (file: string): readonly SlideInDeck[] =>
  JSON.parse(execFileSync(pythonExecutable, ["-c", reader, file], { maxBuffer: 2 ** 28 }).toString())
