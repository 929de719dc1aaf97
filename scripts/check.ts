/** Types, lint and format, in seconds. */
import { runTogether, type Step } from "./step.ts"

/** Each further checker of types works out again what others know: the check ends sooner, and costs more. */
export const checksWith = (checkers: number): readonly Step[] => [
  { name: "types", command: ["effect-tsgo", "tsc", "-p", ".", "--checkers", `${checkers}`] },
  { name: "types of the pages", command: ["effect-tsgo", "tsc", "-p", "renderer", "--checkers", `${checkers}`] },
  { name: "lint", command: ["oxlint"] },
  { name: "format", command: ["oxfmt", "--check", "."] },
]

if (import.meta.main) process.exit((await runTogether(checksWith(4))) ? 0 : 1)
