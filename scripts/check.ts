/** Types, lint and format, in seconds. */
import { runTogether, type Step } from "./step.ts"

export const checks: readonly Step[] = [
  { name: "types", command: ["effect-tsgo", "tsc", "-p", "."] },
  { name: "types of the pages", command: ["effect-tsgo", "tsc", "-p", "renderer"] },
  { name: "lint", command: ["oxlint"] },
  { name: "format", command: ["oxfmt", "--check", "."] },
]

if (import.meta.main) process.exit((await runTogether(checks)) ? 0 : 1)
