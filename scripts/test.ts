/**
 * The whole check: types, lint, format and every test, side by side. With words, only the tests whose path holds one.
 */
import { checksWith } from "./check.ts"
import { buildEngine, buildPages, buildPlugin, buildSessionPage } from "./pages.ts"
import { prepareRun } from "./prepareRun.ts"
import { run, runTogether, type Step } from "./step.ts"

const skillPack: Step = {
  name: "skill pack",
  command: [
    process.env.VANTELO_PYTHON_PATH ?? "python3",
    "-B",
    "-m",
    "unittest",
    "discover",
    "-s",
    "runtime/tests",
    "-t",
    "runtime",
  ],
}
/** These mostly wait for their windows, and leave the machine to others meanwhile. */
const application: Step = { name: "application", command: ["vitest", "run", "--project", "application"] }
const code: Step = { name: "code", command: ["vitest", "run", "--project", "!application"] }

const words = process.argv.slice(2)

await prepareRun()
await Promise.all([buildEngine(), buildPlugin(), buildPages(), buildSessionPage()])
const passed =
  words.length > 0
    ? await run({ name: "tests", command: ["vitest", "run", ...words] })
    : await runTogether([...checksWith(1), skillPack, application], code)
process.exit(passed ? 0 : 1)
