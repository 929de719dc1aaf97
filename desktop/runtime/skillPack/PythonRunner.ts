import { join } from "node:path"
import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import { canonicalProjectFolder } from "../../files/paths.ts"
import {
  FixedPythonProcess,
  type FixedProcessResult,
  type FixedPythonProcessOptions,
  type RunOptions,
} from "../process/FixedPythonProcess.ts"
import { requireIntegerFrom } from "../process/requireIntegerFrom.ts"
import {
  requireAnalysisFolder,
  requireDirectDirectory,
  requireReportBeside,
  requireStagingOutput,
  requireSvgPage,
  requireTemplateDraftPath,
  requireTemplateSource,
} from "./commandPaths.ts"

export const COMMANDS = {
  svgQualityChecker: "scripts/svg_quality_checker.py",
  svgToPptx: "scripts/svg_to_pptx.py",
  attributionGuard: "scripts/attribution_guard.py",
} as const

/** For decks that users bring along. The workflows that work on such decks start them with arguments of their own. */
export const DECK_COMMANDS = {
  pptxToSvg: "scripts/pptx_to_svg.py",
  pptxDeliveryCheck: "scripts/pptx_delivery_check.py",
  pptxIntake: "scripts/pptx_intake.py",
} as const

export const CONFIRM_UI_SERVER = "scripts/confirm_ui/server.py"

export const TEMPLATE_COMMANDS = {
  pptxTemplateImport: "scripts/pptx_template_import.py",
  templatePreviewPptx: "scripts/template_preview_pptx.py",
} as const

const scripts = { ...COMMANDS, ...TEMPLATE_COMMANDS, confirmUiServer: CONFIRM_UI_SERVER }

/** Those that the quality checker knows: 16:9, the canvas of every new project, and 4:3. */
export const CANVAS_FORMATS: ReadonlySet<string> = new Set(["ppt169", "ppt43"])

const HIGHEST_PORT = 65_535

export interface ConfirmUiOptions extends RunOptions {
  readonly port: number
  /** After how long without a request the server ends, 0 for never. */
  readonly idleTimeoutSeconds?: number | undefined
}

/** Work on a template draft may take long and is never started without a way to stop it. */
export interface TemplateOptions extends RunOptions {
  readonly signal: AbortSignal
}

/**
 * Which script of the skill pack serves which command, and with which arguments. Every method checks its paths before it
 * starts anything and gives the run's result as it is: exit codes and written files are for the caller to judge.
 */
export class PythonRunner {
  readonly skillRoot: string
  readonly process: FixedPythonProcess

  constructor(options: FixedPythonProcessOptions) {
    this.process = new FixedPythonProcess(options)
    this.skillRoot = this.process.skillRoot
  }

  run(command: keyof typeof COMMANDS, options?: RunOptions): Promise<FixedProcessResult> {
    return this.#start(command, [], options)
  }

  async checkSvgQuality(projectPath: string, canvasFormat: string, options?: RunOptions): Promise<FixedProcessResult> {
    const project = await canonicalProjectFolder(projectPath)
    const format = ["--format", requireCanvasFormat(canvasFormat)]
    return this.#start(
      "svgQualityChecker",
      [project, "--quick-generate", "--stage", "final", "--json", ...format],
      options,
    )
  }

  /** Checks one page outside the roster; the report lies beside it. */
  async checkSvgPage(
    svgPath: string,
    reportPath: string,
    canvasFormat: string,
    options?: RunOptions,
  ): Promise<FixedProcessResult> {
    const page = await requireSvgPage(svgPath)
    const report = ["--json-output", await requireReportBeside(page, reportPath)]
    const format = ["--format", requireCanvasFormat(canvasFormat)]
    return this.#start(
      "svgQualityChecker",
      [page, "--quick-generate", "--stage", "first-page", ...report, ...format],
      options,
    )
  }

  async exportQuickPptx(projectPath: string, outputPath: string, options?: RunOptions): Promise<FixedProcessResult> {
    const project = await canonicalProjectFolder(projectPath)
    const output = await requireStagingOutput(project, outputPath)
    return this.#start("svgToPptx", [project, "--quick-generate", "-o", output], options)
  }

  async startConfirmUi(projectPath: string, options: ConfirmUiOptions): Promise<FixedProcessResult> {
    const { port, idleTimeoutSeconds = 0, ...runOptions } = options
    const project = await canonicalProjectFolder(projectPath)
    if (requireIntegerFrom(1, "port", port) > HIGHEST_PORT) throw new Error(`port must be at most ${HIGHEST_PORT}`)
    requireIntegerFrom(0, "idleTimeoutSeconds", idleTimeoutSeconds)
    const limits = ["--port", String(port), "--timeout", String(idleTimeoutSeconds)]
    return this.#start("confirmUiServer", [project, "--daemon", "--no-browser", ...limits], runOptions)
  }

  async stopConfirmUi(projectPath: string, options?: RunOptions): Promise<FixedProcessResult> {
    const project = await canonicalProjectFolder(projectPath)
    return this.#start("confirmUiServer", [project, "--shutdown", "--no-browser"], options)
  }

  async completeTemplateSelection(projectPath: string, options?: RunOptions): Promise<FixedProcessResult> {
    const project = await canonicalProjectFolder(projectPath)
    return this.#start("confirmUiServer", [project, "--complete-template-selection", "--no-browser"], options)
  }

  /** Reads only the structure of the draft's source deck. */
  analyzeTemplateSource(draftPath: string, options: TemplateOptions): Promise<FixedProcessResult> {
    return this.#importTemplate(draftPath, ["--manifest-only"], options)
  }

  /** Reads the source deck with its pages and pictures. */
  prepareTemplateSource(draftPath: string, options: TemplateOptions): Promise<FixedProcessResult> {
    return this.#importTemplate(draftPath, [], options)
  }

  async validateTemplateWorkspace(
    draftPath: string,
    kind: TemplateAssetKind,
    canvasFormat: string | undefined,
    options: TemplateOptions,
  ): Promise<FixedProcessResult> {
    const draft = await this.#draft(draftPath, options)
    const templates = await requireDirectDirectory(draft, "templates", "Template")
    const format = kindsWithPages.has(kind) ? ["--format", requireTemplateFormat(canvasFormat)] : []
    return this.#start("svgQualityChecker", [templates, "--template-mode", ...format], options)
  }

  async previewTemplateWorkspace(draftPath: string, options: TemplateOptions): Promise<FixedProcessResult> {
    const draft = await this.#draft(draftPath, options)
    await requireDirectDirectory(draft, "templates", "Template")
    return this.#start("templatePreviewPptx", [draft, "--native-charts-and-tables"], options)
  }

  async #importTemplate(draftPath: string, switches: readonly string[], options: TemplateOptions) {
    const draft = await this.#draft(draftPath, options)
    const source = await requireTemplateSource(draft)
    const output = join(await requireAnalysisFolder(draft), "template-import")
    return this.#start("pptxTemplateImport", [source, ...switches, "-o", output], options)
  }

  async #draft(path: string, { signal }: Partial<TemplateOptions>) {
    if (!signal) throw new Error("Template commands require a cancellation signal")
    return requireTemplateDraftPath(path, this.skillRoot)
  }

  #start(command: keyof typeof scripts, args: readonly string[], options?: RunOptions) {
    return this.process.run(command, scripts[command], args, options)
  }
}

/** Brands and styles have no pages, and so no canvas. */
const kindsWithPages: ReadonlySet<TemplateAssetKind> = new Set(["layout", "deck"])

const requireCanvasFormat = (format: string) => {
  if (!CANVAS_FORMATS.has(format)) throw new Error(`Unsupported canvas format: ${format}`)
  return format
}

const requireTemplateFormat = (format: string | undefined) => {
  if (!format || !CANVAS_FORMATS.has(format)) throw new Error("A supported canvas format is required")
  return format
}
