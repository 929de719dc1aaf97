/*
 * Runs four commands of the presentation runtime: import of a deck, quality check, export, and the
 * check of an exported deck. Each method first makes sure of its folders and names, then hands
 * fixed arguments to one process runner and returns how the command ended; only broken
 * preconditions throw. The import must come first, because the others need its workspace. It works
 * in a hidden folder beside the final one, and its baseline file marks a workspace as complete, so
 * a later call can skip the work.
 */
import { randomUUID } from "node:crypto"
import { renameSync } from "node:fs"
import { mkdir, readdir, realpath, rm } from "node:fs/promises"
import { join } from "node:path"
import { onceReleased } from "../../files/onceReleased.ts"
import { readIfThere } from "../../files/readIfThere.ts"
import { sha256OfFile } from "../../files/sha256.ts"
import { hasSucceeded } from "../../runtime/process/EndedProcess.ts"
import {
  type FixedProcessResult,
  FixedPythonProcess,
  type RunOptions,
} from "../../runtime/process/FixedPythonProcess.ts"
import { isPresent } from "../../runtime/presence.ts"
import { COMMANDS, DECK_COMMANDS } from "../../runtime/skillPack/PythonRunner.ts"
import { adoptNativeEditImport, captureNativeEditImport } from "./importBaseline.ts"
import { requireDirectFile, requireInputPaths, requirePreparedWorkspace, requireWorkspace } from "./workspaceGuards.ts"
import { NATIVE_EDIT_IMPORT_BASELINE, WORKSPACE_NAME, workspacePaths } from "./workspacePaths.ts"

/** In milliseconds. The scripts end themselves a little earlier, and say why. */
const TIMEOUT = 120_000

/**
 * Used both to name the folder of an import and to find those left behind, so the two can't drift
 * apart. It lies in the project like the workspace, which makes a plain rename between them
 * possible.
 */
const IMPORT = `.${WORKSPACE_NAME}.import-`
const QUALITY_REPORT = "vantelo-roundtrip-quality.json"

/** A safe name, the time and the ending. */
export const OUTPUT_NAME = /^[^/\\\0]+_\d{8}-\d{6}-\d{3}\.pptx$/

/** Runs the commands of the presentation runtime on a user's deck. How they ended is for the caller to judge. */
export class NativeEditPythonRunner {
  readonly #process: FixedPythonProcess

  constructor(options: { readonly pythonExecutable: string; readonly skillRoot: string }) {
    this.#process = new FixedPythonProcess(options)
  }

  /** Turns the deck into pages, unless that was done before. The workspace appears whole, or not at all. */
  async prepare(projectPath: string, sourceRelativePath: string, options: RunOptions = {}) {
    const { project, source } = await requireInputPaths(projectPath, sourceRelativePath)
    const workspace = join(project, WORKSPACE_NAME)
    // Asked once and used twice: here for a possible reuse, and further down to choose between
    // renaming and adopting.
    const hasWorkspace = await isPresent(workspace)
    if (hasWorkspace) {
      await requirePreparedWorkspace(workspace)
      // The workspace keeps a copy of the deck that it was made from. If the user's file has
      // changed since, the digests differ and this throws; the workspace isn't removed here, that
      // is left to the caller.
      if ((await sha256OfFile(source)) !== (await sha256OfFile(join(workspace, workspacePaths.source)))) {
        throw new Error("Native edit workspace belongs to a different design source")
      }
      // The baseline proves that an import was completed. A workspace without it isn't reused: the
      // deck is imported again and the result adopted below.
      if (readIfThere(join(workspace, NATIVE_EDIT_IMPORT_BASELINE)) !== undefined) {
        return { result: alreadyPrepared, workspace: await realpath(workspace) }
      }
    }
    await removeAbandonedImports(project)
    // The random part keeps this import's folder from meeting any other.
    const fresh = join(project, IMPORT + randomUUID())
    try {
      const args = [source, "-o", fresh, "--inheritance-mode", "both", "--roundtrip"]
      const result = await this.#run("pptxToSvg", DECK_COMMANDS.pptxToSvg, args, options)
      // A failed command is returned, not thrown, so the caller can read its exit code. The
      // workspace path may then point to nothing.
      if (!hasSucceeded(result)) return { result, workspace }
      // Made before the folder is moved, so the workspace never appears without the places that
      // export and quality check write to.
      await Promise.all([workspacePaths.exports, workspacePaths.validation].map((name) => mkdir(join(fresh, name))))
      await requirePreparedWorkspace(fresh)
      // Taken while the folder is still hidden, so that pages and baseline arrive together.
      await captureNativeEditImport(fresh)
      // A rename can't replace a folder that has files in it, so an existing workspace takes over
      // the fresh import another way.
      if (hasWorkspace) await adoptNativeEditImport(workspace, fresh)
      else onceReleased(() => renameSync(fresh, workspace))
      return { result, workspace: await realpath(workspace) }
    } finally {
      // After a rename nothing is left under this name, and force makes that no error. After a
      // failure or an adoption this clears what remains.
      await rm(fresh, { recursive: true, force: true })
    }
  }

  /** The workspace of a deck that was prepared. */
  open(projectPath: string): Promise<string> {
    return requireWorkspace(projectPath)
  }

  /** Ends with 1 if the pages have faults, which the report tells. */
  async quality(projectPath: string, options: RunOptions = {}) {
    const workspace = await requireWorkspace(projectPath)
    const report = join(workspace, workspacePaths.validation, QUALITY_REPORT)
    const args = [workspace, "--roundtrip", "--json", "--json-output", report]
    // The path of the report is returned however the command ended, so look at the result before
    // reading the file.
    return { result: await this.#run("svgQualityChecker", COMMANDS.svgQualityChecker, args, options), report }
  }

  async export(projectPath: string, outputFileName: string, nativeData: boolean, options: RunOptions = {}) {
    // Tested before the name is joined to a path. The pattern allows no slashes, so the file stays
    // in the exports folder: "deck_20240305-090702-045.pptx" passes, "deck.pptx" doesn't.
    if (!OUTPUT_NAME.test(outputFileName)) throw new Error("Native edit output filename must be timestamped and safe")
    const workspace = await requireWorkspace(projectPath)
    const output = join(workspace, workspacePaths.exports, outputFileName)
    // The switch is left out altogether when no native data was changed.
    const switches = nativeData ? ["--native-charts-and-tables"] : []
    const args = [workspace, "--roundtrip", "-o", output, ...switches]
    return { result: await this.#run("svgToPptx", COMMANDS.svgToPptx, args, options), output }
  }

  /** Its findings are what the command prints. */
  async delivery(projectPath: string, outputFileName: string, options: RunOptions = {}): Promise<FixedProcessResult> {
    if (!OUTPUT_NAME.test(outputFileName)) throw new Error("Native edit delivery filename must be timestamped and safe")
    const workspace = await requireWorkspace(projectPath)
    // The deck has to lie directly in the workspace's exports, so an export under the same name
    // must have come before.
    const deck = await requireDirectFile(join(workspace, workspacePaths.exports), outputFileName, ".pptx")
    return this.#run("pptxDeliveryCheck", DECK_COMMANDS.pptxDeliveryCheck, [deck], options)
  }

  /**
   * The limit holds for each command by itself, and only when the caller names none.
   */
  #run(command: string, script: string, args: readonly string[], { timeoutMs = TIMEOUT, signal }: RunOptions) {
    return this.#process.run(command, script, args, { timeoutMs, signal })
  }
}

/**
 * Given back when the workspace is reused. It looks like a run that ended well, so callers need no
 * separate case for a skipped import.
 */
const alreadyPrepared: FixedProcessResult = {
  command: "pptxToSvg",
  exitCode: 0,
  signal: null,
  stdout: "",
  stderr: "",
  termination: "exit",
}

/** Those of applications that died. Nobody else works on the project now. */
const removeAbandonedImports = async (project: string) => {
  // Looks only at names directly in the project and only at the import prefix, so the finished
  // workspace, which lacks it, is spared.
  const abandoned = (await readdir(project)).filter((name) => name.startsWith(IMPORT))
  await Promise.all(abandoned.map((name) => rm(join(project, name), { recursive: true, force: true })))
}
