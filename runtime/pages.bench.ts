/** How long pages take to become a deck. */
import { spawnSync } from "node:child_process"
import { copyFileSync, cpSync, globSync, mkdtempSync, readdirSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { medianTime, type Benchmark } from "../bench/Benchmark.ts"

const python = process.env.VANTELO_PYTHON_PATH ?? "python3"
const folder = import.meta.dirname
const samples = join(folder, "tests", "pages", "ppt169")

const runPython = (...words: readonly string[]) => {
  const { status, stderr } = spawnSync(python, ["-B", ...words], { encoding: "utf8" })
  if (status !== 0) throw new Error(`Python ended with ${status}: ${stderr}`)
}

/** A project with the sample pages, repeated until there are enough. */
const projectOf = (pages: number) => {
  const project = mkdtempSync(join(tmpdir(), "pages-"))
  cpSync(join(samples, "images"), join(project, "images"), { recursive: true })
  const names = readdirSync(join(samples, "svg_output")).toSorted()
  cpSync(join(samples, "svg_output"), join(project, "svg_output"), { recursive: true })
  for (let page = names.length; page < pages; page++) {
    const source = join(samples, "svg_output", names[page % names.length] ?? "")
    copyFileSync(source, join(project, "svg_output", `${page + 1}_content.svg`))
  }
  return project
}

const exportTime = async (pages: number, runs: number) => {
  const [script] = globSync("daz-urezid/*/skills/*/scripts/svg_to_pptx.py", { cwd: folder })
  const project = projectOf(pages)
  try {
    const words = [join(folder, script ?? ""), project, "--quick-generate", "-o", join(project, "deck.pptx")]
    return await medianTime(runs, () => runPython(...words))
  } finally {
    rmSync(project, { recursive: true, force: true })
  }
}

export const benchmarks: Benchmark[] = [
  {
    name: "20 pages to a deck",
    yardstick: "starting the interpreter and importing lxml",
    limit: 9,
    measure: async () => ({
      cost: await exportTime(20, 5),
      yardstick: await medianTime(7, () => runPython("-c", "import lxml.etree")),
    }),
  },
  { name: "200 pages to a deck", unit: "s", most: 2.5, measure: async () => (await exportTime(200, 3)) / 1000 },
]
