/**
 * The whole check: types, lint, format, the tests of the skill pack, then every other test. With words, only the tests
 * whose path holds one.
 */
import { checks } from "./check.ts"
import { buildEngine, buildPages, buildSessionPage } from "./pages.ts"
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
const words = process.argv.slice(2)
const rest: Step = { name: "tests", command: ["vitest", "run", ...words] }

await prepareRun()
await Promise.all([buildEngine(), buildPages(), buildSessionPage()])
// One run tells of everything that fails.
const passed = [words.length > 0 || (await runTogether([...checks, skillPack])), await run(rest)]
process.exit(passed.every(Boolean) ? 0 : 1)
