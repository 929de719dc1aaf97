/** Runs every `*.bench.ts` of the project, or those whose path or name holds the given word, and fails on a broken limit. */
import { globSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import type { Amount, Benchmark, Comparison, Measurement } from "./Benchmark.ts"

const root = fileURLToPath(new URL("..", import.meta.url))
const wanted = process.argv[2] ?? ""

const load = async (file: string): Promise<ReadonlyArray<readonly [string, Benchmark]>> => {
  const { benchmarks } = (await import(join(root, file))) as { benchmarks: readonly Benchmark[] }
  return benchmarks.map((benchmark) => [file, benchmark])
}

const figure = (value: number, { unit = "ms" }: Measurement) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`

const reportComparison = async ({ name, yardstick, limit, measure }: Comparison) => {
  const measured = await measure()
  const ratio = measured.cost / measured.yardstick
  const kept = limit === undefined || ratio <= limit
  const bound = limit === undefined ? "" : ` (at most ${limit})`
  console.log(`${kept ? " " : "✗"} ${ratio.toFixed(2).padStart(8)}${bound}  ${name}`)
  console.log(
    `            ${figure(measured.cost, measured)} against ${figure(measured.yardstick, measured)}: ${yardstick}`,
  )
  return kept
}

const reportAmount = async ({ name, unit, most, measure }: Amount) => {
  const amount = await measure()
  const kept = amount <= most
  console.log(`${kept ? " " : "✗"} ${`${amount.toFixed(1)} ${unit}`.padStart(8)} (at most ${most} ${unit})  ${name}`)
  return kept
}

/** Measures, and tells whether the promise was kept. */
const report = (benchmark: Benchmark) => ("most" in benchmark ? reportAmount(benchmark) : reportComparison(benchmark))

const files = globSync("**/*.bench.ts", { cwd: root, exclude: (path) => path.includes("node_modules") })
const all = (await Promise.all(files.toSorted().map(load))).flat()
const chosen = all.filter(([file, { name }]) => `${file} ${name}`.includes(wanted))
if (chosen.length === 0) {
  console.error(`No benchmark holds "${wanted}". There are: ${all.map(([, { name }]) => name).join(", ")}`)
  process.exit(2)
}

let broken = 0
for (const [, benchmark] of chosen) {
  if (!(await report(benchmark))) broken++
}
if (broken > 0) console.error(`${broken} of ${chosen.length} limits broken`)
process.exit(broken > 0 ? 1 : 0)
