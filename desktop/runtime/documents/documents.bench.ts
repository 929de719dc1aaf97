import { execFileSync } from "node:child_process"
import { readFileSync } from "node:fs"
import { join, resolve } from "node:path"
import { type Benchmark, medianTime } from "../../../bench/Benchmark.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { SKILL_PACK_VERSION } from "../skillPack/describeSkillPack.ts"
import { pythonExecutable } from "../testing/pythonExecutable.ts"
import { FixedDocumentSourceParser } from "./FixedDocumentSourceParser.ts"

const runtime = resolve(import.meta.dirname, "../../../runtime")
const skillRoot = join(runtime, "daz-urezid", SKILL_PACK_VERSION, "skills/daz-urezid")

/** A PDF document, the kind that takes longest. Each page has a heading, as many lines as fit, and a small table. */
const writeReport = `
import sys
from tests.pdf_file import line, pdf
words = ("The harbour opened again in spring, and ships came back with all that had been missing. " * 3).split()
def page(number):
    lines = [" ".join(words[start % 15:][:15]) for start in range(40)]
    cells = [(x, y, f"{number + x + y}") for x in (60, 220, 380) for y in (130, 110, 90)]
    rules = [f"60 {y} m 540 {y} l S" for y in (145, 125, 105, 85)] + [f"{x} 85 m {x} 145 l S" for x in (60, 220, 380, 540)]
    return [line(60, 760, f"Chapter {number}", 18), *rules,
            *(line(60, 730 - 14 * place, text) for place, text in enumerate(lines)),
            *(line(x + 5, y, text) for x, y, text in cells)]
open(sys.argv[1], "wb").write(pdf(*(page(number + 1) for number in range(int(sys.argv[2])))))
`

const readingTime = async (pages: number) => {
  using project = temporaryFolder({ "sources/originals/.keep": "" })
  const sourcePath = "sources/originals/report.pdf"
  execFileSync(pythonExecutable, ["-B", "-c", writeReport, join(project.path, sourcePath), `${pages}`], {
    cwd: runtime,
  })
  const parser = new FixedDocumentSourceParser({ pythonExecutable, skillRoot })
  return await medianTime(3, async () => {
    const source = { projectPath: project.path, sourceId: "1", sourcePath, kind: "PDF" } as const
    const { conversionPath } = await parser.parse(source)
    const text = readFileSync(join(project.path, conversionPath), "utf8")
    if (!text.includes(`Chapter ${pages}\n`)) throw new Error("Not all pages were read")
  })
}

export const benchmarks: Benchmark[] = [
  {
    name: "a document of 200 pages to Markdown",
    unit: "s",
    most: 5,
    measure: async () => (await readingTime(200)) / 1000,
  },
]
