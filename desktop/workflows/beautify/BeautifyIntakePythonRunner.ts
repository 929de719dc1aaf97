import { lstat, mkdir, realpath, rm, stat, writeFile } from "node:fs/promises"
import { basename, dirname, join, parse } from "node:path"
import { canonicalProjectFolder, isInside, samePath } from "../../files/paths.ts"
import { hasSucceeded } from "../../runtime/process/EndedProcess.ts"
import {
  FixedPythonProcess,
  type FixedProcessResult,
  type FixedPythonProcessOptions,
  type RunOptions,
} from "../../runtime/process/FixedPythonProcess.ts"
import { DECK_COMMANDS } from "../../runtime/skillPack/PythonRunner.ts"

export interface IntakeResult {
  readonly result: FixedProcessResult
  /** Where the deck really lies. */
  readonly sourcePath: string
  readonly identityPath: string
  readonly libraryPath: string
}

/** The skill pack could not read the deck, and says why. */
export class UnreadableDeck extends Error {
  override readonly name = "UnreadableDeck"
}

interface Place {
  readonly allowed: RegExp
  /** Where decks of this kind lie, and where the result goes. */
  readonly folder: (relativePath: string) => string
  readonly output: readonly [parent: string, name: string]
  readonly title: string
}

const places = {
  source: {
    allowed: /^sources\/originals\/[^/\\]+\.pptx$/i,
    folder: () => "sources/originals",
    output: ["analysis", "beautify-intake"],
    title: "Beautify source",
  },
  output: {
    allowed: /^(?:exports|\.workflow-staging)\/[^/\\]+\.pptx$/i,
    folder: (path) => (path.startsWith("exports/") ? "exports" : ".workflow-staging"),
    output: ["validation", "beautify-output-intake"],
    title: "Beautify output",
  },
} satisfies Record<string, Place>

/** Pages are compared while others may read a deck. */
const PAGE_INTAKE = ["validation", "beautify-page-intake"] as const

/** Has the skill pack tell what a deck of a project says, or one of its pages. */
export class BeautifyIntakePythonRunner {
  readonly #process: FixedPythonProcess

  constructor(options: Pick<FixedPythonProcessOptions, "pythonExecutable" | "skillRoot">) {
    this.#process = new FixedPythonProcess(options)
  }

  analyze(projectPath: string, sourceRelativePath: string, options: RunOptions): Promise<IntakeResult> {
    return this.#takeIn(places.source, projectPath, sourceRelativePath, options)
  }

  analyzeOutput(projectPath: string, outputRelativePath: string, options: RunOptions): Promise<IntakeResult> {
    return this.#takeIn(places.output, projectPath, outputRelativePath, options)
  }

  /** Reads a page as the slide that it becomes. It needn't be saved yet. */
  async analyzePage(projectPath: string, svg: string, page: number, options: RunOptions): Promise<IntakeResult> {
    const project = await canonicalProjectFolder(projectPath)
    const output = await emptied(project, PAGE_INTAKE)
    const sourcePath = join(output, "page.svg")
    await writeFile(sourcePath, svg)
    return this.#run(sourcePath, output, options, ["--project", project, "--page-number", String(page)])
  }

  async #takeIn(place: Place, projectPath: string, relativePath: string, options: RunOptions): Promise<IntakeResult> {
    const { project, deck } = await requirePaths(place, projectPath, relativePath)
    return this.#run(deck, await emptied(project, place.output), options)
  }

  async #run(file: string, output: string, options: RunOptions, more: readonly string[] = []): Promise<IntakeResult> {
    const result = await this.#process.run(
      "pptxIntake",
      DECK_COMMANDS.pptxIntake,
      [file, ...more, "-o", output],
      options,
    )
    if (!hasSucceeded(result)) {
      await rm(output, { recursive: true, force: true })
      const complaint = result.stderr.trim() || `PPTX intake ended with ${result.termination}`
      throw result.exitCode === REFUSED ? new UnreadableDeck(complaint) : new Error(complaint)
    }
    const { name } = parse(file)
    return {
      result,
      sourcePath: file,
      identityPath: await requireOutput(output, `${name}.identity.json`),
      libraryPath: await requireOutput(output, `${name}.slide_library.json`),
    }
  }
}

/** How a script ends that can't do with its input what it was asked for. */
const REFUSED = 2

const requirePaths = async ({ allowed, folder, title }: Place, projectPath: string, relativePath: string) => {
  const project = await canonicalProjectFolder(projectPath)
  if (!allowed.test(relativePath)) throw new Error(`${title} must be a Project PPTX`)
  const parent = await requireDirectory(project, folder(relativePath))
  const deck = await realpath(join(project, relativePath)).catch(() => undefined)
  if (!deck || !samePath(dirname(deck), parent) || !(await stat(deck)).isFile()) {
    throw new Error(`${title} must be a real Project PPTX`)
  }
  return { project, deck }
}

/** A folder of the project, to which no link leads. */
const requireDirectory = async (project: string, name: string): Promise<string> => {
  const path = join(project, name)
  const entry = await lstat(path).catch(() => undefined)
  if (!entry?.isDirectory()) throw new Error("Beautify Project directory is invalid")
  const folder = await realpath(path)
  if (!isInside(project, folder)) throw new Error("Beautify Project directory escapes its root")
  return folder
}

const emptied = async (project: string, [parent, name]: readonly [string, string]): Promise<string> => {
  const folder = join(await requireDirectory(project, parent), name)
  await rm(folder, { recursive: true, force: true })
  await mkdir(folder)
  return folder
}

const requireOutput = async (folder: string, name: string): Promise<string> => {
  const path = join(folder, basename(name))
  if (!(await lstat(path)).isFile()) throw new Error("PPTX intake output is invalid")
  const file = await realpath(path)
  if (!samePath(dirname(file), folder)) throw new Error("PPTX intake output escapes its root")
  return file
}
