import { isDeepStrictEqual } from "node:util"
import type { Element } from "@xmldom/xmldom"
import type { NativeFillPlanSlide } from "@vantelo/contracts/nativeFill"
import { isRecord } from "../../files/isRecord.ts"
import { svgText } from "../../runtime/svg/SvgDocument.ts"
import {
  carriersOf,
  type CarrierKind,
  cellTextOf,
  dataOf,
  identityOf,
  kindOf,
  listOf,
  parseRoundtripSvg,
  replaceData,
  textNodesOf,
  visibleTextOf,
} from "./RoundtripSvg.ts"

type Edits = Pick<NativeFillPlanSlide, "replacements" | "tableEdits" | "chartEdits">

/** The page with what its slide shall say. What already says it stays as it is, to the letter. */
export const editSvg = (svg: string, { replacements, tableEdits, chartEdits }: Edits): string => {
  const { document, root } = parseRoundtripSvg(svg, "Round-trip SVG cannot be edited")
  const carriers = carriersOf(root)
  const find = (kind: CarrierKind, id: string, complaint: string) => {
    const carrier = carriers.find((each) => kindOf(each) === kind && identityOf(each) === id)
    if (!carrier) throw new Error(`${complaint}: ${id}`)
    return carrier
  }
  for (const { slotId, text } of replacements) {
    replaceVisibleText(find("text", slotId, "Text slot cannot be edited"), text)
  }
  for (const { tableId, cells } of tableEdits) {
    const complaint = "Table cell cannot be edited"
    editTable(find("table", tableId, complaint), cells, `${complaint}: ${tableId}`)
  }
  for (const { chartId, categories, series } of chartEdits) {
    editChart(find("chart", chartId, "Chart cannot be edited"), {
      categories: categories.map(chartName),
      series: series.map(({ name, values }) => ({ name: chartName(name), values })),
    })
  }
  return svgText(document)
}

/** Documents end their lines in many ways, and models write signs that no office file may hold. */
const printable = (text: string): string =>
  text
    .toWellFormed()
    .replaceAll(/\r\n?|[\v\u2028\u2029]/g, "\n")
    // oxlint-disable-next-line no-control-regex
    .replaceAll(/[\u0000-\u0008\u000e-\u001f\f\ufffe\uffff]/g, "")

/** Office programs leave out the blank lines around a name. */
const chartName = (text: string): string => printable(text).replaceAll(/^\n+|\n+$/g, "")

/** Line by line; what is left goes to the last line, and what is missing leaves the others empty. */
const replaceVisibleText = (carrier: Element, text: string) => {
  const nodes = textNodesOf(carrier)
  if (nodes.length === 0) throw new Error(`Text slot has no visible text: ${identityOf(carrier)}`)
  if (text === visibleTextOf(carrier)) return
  const lines = printable(text).split("\n")
  for (const [index, node] of nodes.entries()) {
    const isLast = index === nodes.length - 1
    node.nodeValue = isLast ? lines.slice(index).join("\n") : (lines[index] ?? "")
  }
}

type CellEdits = NativeFillPlanSlide["tableEdits"][number]["cells"]

const editTable = (carrier: Element, cells: CellEdits, complaint: string) => {
  const data = dataOf(carrier)
  const rows = listOf(data["rows"]).map(listOf)
  const changes = cells.flatMap(({ row, col, text }) => {
    const cell = rows[row]?.[col]
    if (!isRecord(cell)) throw new Error(complaint)
    return cellTextOf(cell) === text ? [] : [{ cell, text: printable(text) }]
  })
  if (changes.length === 0) return
  for (const { cell, text } of changes) setCellText(cell, text)
  replaceData(carrier, data)
}

/** The first place for words in the cell takes them all. */
const setCellText = (cell: Record<string, unknown>, text: string) => {
  const { paragraphs } = cell
  if (!Array.isArray(paragraphs)) {
    cell["text"] = text
    return
  }
  cell["paragraphs"] = paragraphs.map((paragraph: unknown, index) => withText(paragraph, index === 0 ? text : ""))
}

const withText = (paragraph: unknown, text: string): unknown => {
  if (!isRecord(paragraph)) return text
  const { runs } = paragraph
  if (!Array.isArray(runs)) return { ...paragraph, text }
  const first = runs.findIndex(isRecord)
  return {
    ...paragraph,
    runs: runs.map((run: unknown, index) => (isRecord(run) ? { ...run, text: index === first ? text : "" } : run)),
  }
}

const editChart = (carrier: Element, edit: Pick<Edits["chartEdits"][number], "categories" | "series">) => {
  const data = dataOf(carrier)
  if (isDeepStrictEqual(edit, { categories: data["categories"], series: data["series"] })) return
  replaceData(carrier, { ...data, ...edit })
}
