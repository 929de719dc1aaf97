/** Decides which tools a catalogue shows when it can't show them all. */
import { dottedName, signatureOf, type ToolDefinition } from "./ToolDefinition.ts"

const MOST_WORDS = 160

const firstLine = (text: string): string => {
  const line = text.trim().split("\n")[0]!.trim()
  return line.length > MOST_WORDS ? `${line.slice(0, MOST_WORDS).trimEnd()}…` : line
}

export const catalogLine = (tool: ToolDefinition): string => {
  const description = firstLine(tool.description)
  return `  - ${signatureOf(tool)}${description && ` // ${description}`}`
}

/** Models read about four letters at once. */
const estimateTokens = (text: string): number => Math.ceil(text.length / 4)

export interface Namespace {
  readonly name: string
  readonly tools: ReadonlyArray<ToolDefinition>
  readonly shown: ReadonlySet<ToolDefinition>
}

const cheapestFirst = (tools: ReadonlyArray<ToolDefinition>) =>
  tools
    .map((tool) => ({ tool, cost: estimateTokens(catalogLine(tool)) }))
    .toSorted((one, other) => one.cost - other.cost || dottedName(one.tool).localeCompare(dottedName(other.tool)))

/** Each namespace gets its cheapest tool before any gets a second one. */
export const pickTools = (tools: ReadonlyArray<ToolDefinition>, budget: number): ReadonlyArray<Namespace> => {
  const namespaces = Array.from(Map.groupBy(tools, ({ path: [namespace] }) => namespace))
    .toSorted(([one], [other]) => one.localeCompare(other))
    .map(([name, own]) => ({ name, tools: own, shown: new Set<ToolDefinition>(), queue: cheapestFirst(own) }))
  let used = 0
  let active = namespaces
  while (active.length > 0)
    active = active.filter(({ queue, shown }) => {
      const next = queue.shift()
      if (!next || used + next.cost > budget) return false
      used += next.cost
      shown.add(next.tool)
      return true
    })
  return namespaces
}
