import type { EndedProcess, Termination } from "../../runtime/process/EndedProcess.ts"

export interface Finding {
  readonly severity: "error" | "warning"
  readonly message: string
}

/** Begins what stands in place of findings when a check ends without any. Nobody knows then what is wrong. */
export const CHECK_FAILED = "Template validation failed"

const MOST_FINDINGS = 100

const brokenOff: Readonly<Partial<Record<Termination, string>>> = {
  timeout: "validation timed out",
  cancelled: "validation was cancelled",
  "output-limit": "validator output exceeded the safe limit",
}

const headings = { Errors: "error", Warnings: "warning" } as const
const tags = { ERROR: "error", WARN: "warning" } as const

/** What the skill pack has printed of a template, each message once. `fallback` says that something is wrong. */
export const validationFindings = (run: EndedProcess, fallback: string): readonly Finding[] => {
  const reason = brokenOff[run.termination]
  if (reason) return [{ severity: "error", message: `${fallback}: ${reason}` }]
  const found = new Map<string, Finding["severity"]>()
  let section: Finding["severity"] | undefined
  for (const line of `${run.stdout}\n${run.stderr}`.split("\n")) {
    const heading = /^\s*(Errors|Warnings) \(\d+\):\s*$/.exec(line)?.[1] as keyof typeof headings | undefined
    const [, tag, message = ""] = /^\[([A-Za-z][A-Za-z\d_]*)\]\s+(.*\S)/.exec(line) ?? []
    const own = tags[tag as keyof typeof tags]
    if (heading) section = headings[heading]
    else if (own && !isSummary(message)) keep(found, message, own)
    else if (tag && !own && /^[A-Z]/.test(tag)) section = undefined
    else if (tag && section && /^[a-z][a-z\d_]*$/.test(tag)) keep(found, message, section)
  }
  const findings = [...found].map(([message, severity]) => ({ severity, message }))
  if (findings.length > 0) return findings.slice(0, MOST_FINDINGS)
  return run.exitCode === 0 ? [] : [{ severity: "error", message: fallback }]
}

/** What is said as both is an error. */
const keep = (found: Map<string, Finding["severity"]>, message: string, severity: Finding["severity"]) => {
  if (severity === "error" || !found.has(message)) found.set(message, severity)
}

const isSummary = (message: string) => / - Failed$/.test(message) || /^With (?:errors|warnings):/i.test(message)
