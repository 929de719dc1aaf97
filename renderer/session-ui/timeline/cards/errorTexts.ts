/*
 * Turns the raw error of a tool call into texts for display. A title key is looked up by the
 * tool's name, and is undefined for a tool that the map doesn't list. Apart from that, errorTexts
 * strips a leading "Error:" and the tool's name, then splits the rest at its first colon and
 * space.
 */
import type { SessionTextKey } from "../../kit/I18n.tsx"

const titles: ReadonlyMap<string, SessionTextKey> = new Map([
  ["read", "ui.tool.read"],
  ["list", "ui.tool.list"],
  ["glob", "ui.tool.glob"],
  ["grep", "ui.tool.grep"],
  ["task", "ui.tool.task"],
  ["webfetch", "ui.tool.webfetch"],
  ["websearch", "ui.tool.websearch"],
  ["bash", "ui.tool.shell"],
  ["shell", "ui.tool.shell"],
  ["patch", "ui.tool.patch"],
  ["apply_patch", "ui.tool.patch"],
  ["question", "ui.tool.questions"],
])

export const errorTitleKey = (tool: string): SessionTextKey | undefined => titles.get(tool)

export const cleanError = (error: string): string => error.replace(/^Error:\s*/, "").trim()

interface ErrorTexts {
  /** Empty where the error has no beginning of its own. */
  readonly subtitle: string
  readonly body: string
}

const capitalized = (text: string) => text.slice(0, 1).toUpperCase() + text.slice(1)

/** Many errors begin with what went wrong and a colon. */
export const errorTexts = (tool: string, error: string): ErrorTexts => {
  const cleaned = cleanError(error)
  const tail = cleaned.startsWith(`${tool} `) ? cleaned.slice(tool.length + 1) : cleaned
  const [first = "", ...others] = tail.split(": ")
  if (others.length === 0) return { subtitle: "", body: cleaned }
  // With the tool "read", "Error: read not found: a: b" gives "Not found" and "a: b", because
  // later colons are joined again.
  return { subtitle: capitalized(first.trim()), body: others.join(": ").trim() || cleaned }
}
