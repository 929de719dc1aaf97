/*
 * Finds the name and the two colours to show for the agent that a task call names. The raw name is
 * matched against the known agents; a colour set there goes first, then the fixed tone of the
 * name, then one hashed from it. Apart from theme lookups, colours are CSS variable references, so
 * the theme decides what they look like.
 */
import type { SessionData } from "../data/Data.tsx"

interface TaskAgent {
  readonly name?: string
  readonly color?: string
  /** For the newer layout. */
  readonly v2Color?: string
}

type Colors = ReadonlyMap<string, string>

const variables = (table: Readonly<Record<string, string>>): Colors =>
  new Map(Object.entries(table).map(([name, variable]) => [name, `var(--${variable})`]))

const agentTones = variables({
  ask: "icon-agent-ask-base",
  build: "icon-agent-build-base",
  docs: "icon-agent-docs-base",
  plan: "icon-agent-plan-base",
})

const v2AgentTones = variables({
  build: "v2-agent-build-solid",
  explore: "v2-agent-explore-solid",
  plan: "v2-agent-plan-solid",
  review: "v2-agent-review-solid",
  writer: "v2-agent-writer-solid",
})

const agentThemeColors = variables({
  primary: "text-interactive-base",
  secondary: "text-base",
  accent: "icon-info-base",
  success: "icon-success-base",
  warning: "icon-warning-base",
  error: "icon-critical-base",
  info: "icon-info-base",
})

const v2AgentThemeColors = variables({
  primary: "v2-text-text-accent",
  secondary: "v2-text-text-muted",
  accent: "v2-icon-icon-accent",
  success: "v2-state-fg-success",
  warning: "v2-state-fg-warning",
  error: "v2-state-fg-danger",
  info: "v2-state-fg-info",
})

const agentPalette = `
  icon-agent-ask-base icon-agent-build-base icon-agent-docs-base icon-agent-plan-base
  syntax-info syntax-success syntax-warning syntax-property syntax-constant
  text-diff-add-base text-diff-delete-base icon-warning-base
`
  .trim()
  .split(/\s+/)
  .map((variable) => `var(--${variable})`)

/** Always the same colour for the same name. */
export const tone = (name: string): string => {
  // Unsigned 32-bit arithmetic keeps the remainder from being negative. For "ab" the sum is 97,
  // then 97 * 31 + 98 = 3105, and 3105 % 12 picks the entry at index 9.
  const hash = Array.from(name).reduce((sum, sign) => (Math.imul(sum, 31) + sign.charCodeAt(0)) >>> 0, 0)
  return agentPalette[hash % agentPalette.length]!
}

/**
 * A value that isn't a theme word, such as "#ff0000", passes through as it is. An empty one counts
 * as no colour.
 */
const agentColor = (value: string | undefined, table: Colors) => (value ? (table.get(value) ?? value) : undefined)

/** Who does a task, by the name that the model gave. */
export const taskAgent = (raw: unknown, agents: SessionData["agent"]): TaskAgent => {
  if (typeof raw !== "string" || raw === "") return {}
  const key = raw.toLowerCase()
  const agent = agents.find(({ name }) => name === raw || name.toLowerCase() === key)
  const color = agentColor(agent?.color, agentThemeColors) ?? agentTones.get(key) ?? tone(key)
  // A name without a tone of its own here, such as "docs", takes the colour chosen above.
  const v2Color = agentColor(agent?.color, v2AgentThemeColors) ?? v2AgentTones.get(key) ?? color
  return { name: agent?.name ?? raw.slice(0, 1).toUpperCase() + raw.slice(1), color, v2Color }
}
