/**
 * The whole check: types, lint, format and every test, in two halves. With words, only the tests whose path holds one.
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
const application: Step = { name: "application", command: ["vitest", "run", "--project", "application"] }
const pages: Step = { name: "pages", command: ["vitest", "run", "--project", "pages"] }
const code: Step = { name: "code", command: ["vitest", "run", "--project", "code"] }

/** Side by side the two halves would take longer: processes that start at the same time hold each other up. */
const runHalves = async () => {
  const first = await runTogether([...checksWith(1), pages], code)
  const second = await runTogether([skillPack], application)
  return first && second
}

const words = process.argv.slice(2)

// Linux's C library then asks for memory in large pieces. Thousands of processes start here, and most of their time goes
// by while they get theirs.
process.env["GLIBC_TUNABLES"] ??= "glibc.malloc.hugetlb=1"

await prepareRun()
await Promise.all([buildEngine(), buildPlugin(), buildPages(), buildSessionPage()])
const passed = words.length > 0 ? await run({ name: "tests", command: ["vitest", "run", ...words] }) : await runHalves()
process.exit(passed ? 0 : 1)
