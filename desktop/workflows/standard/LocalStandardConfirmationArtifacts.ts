import { existsSync, mkdirSync, readFileSync, realpathSync, rmSync } from "node:fs"
import { dirname, join } from "node:path"
import { strategistResultSchema, type StrategistResult } from "@vantelo/contracts/confirmUi"
import { type Stage1Recommendations, templateSelectionReceiptSchema } from "@vantelo/contracts/confirmUiStrategy"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { isRecord } from "../../files/isRecord.ts"
import { canonicalProjectFolder, requireAbsolute, samePath } from "../../files/paths.ts"
import { requireArtifactFile } from "../../storage/artifactFile.ts"
import { atomicWriteJson } from "./atomicWriteJson.ts"
import {
  type ChosenTemplates,
  type PresentationStrategy,
  stage1Recommendation,
  stage2Recommendation,
  templateApplication,
  templateOptions,
} from "./recommendations.ts"

export interface ConfirmationArtifactOptions {
  /** Where the template lies that was installed into the project when it was created. */
  readonly resolveTemplateWorkspace?: (project: ProjectSnapshot) => Promise<string>
  /** The folders of the user's own templates. */
  readonly listUserTemplateWorkspaces?: (project: ProjectSnapshot) => Promise<readonly string[]>
}

type InProject<Details = object> = Readonly<Details> & { readonly project: ProjectSnapshot }

const CONFIRM_DIRECTORY = "confirm_ui"
const TEMPLATES_FILE = "template_options.json"
const STAGE_1_FILE = "recommendations.stage1.json"
const STAGE_2_FILE = "recommendations.stage2.json"
const RESULT_FILE = "result.json"
const RECEIPT_FILE = "template_selection.json"

/** Our side of the files through which the confirmation UI, a process of its own, learns what to ask the user. */
export class LocalStandardConfirmationArtifacts {
  readonly #options: ConfirmationArtifactOptions

  constructor(options: ConfirmationArtifactOptions = {}) {
    this.#options = options
  }

  async prepareStage1({ project, strategy }: InProject<{ strategy: PresentationStrategy }>): Promise<void> {
    const root = await requireConfirmRoot(project)
    const workspaceRoots = await this.templateWorkspaces(project)
    // Answers to an earlier strategy mean nothing for this one.
    for (const name of [RESULT_FILE, RECEIPT_FILE, STAGE_2_FILE]) rmSync(join(root, name), { force: true })
    atomicWriteJson(join(root, TEMPLATES_FILE), templateOptions(project, workspaceRoots))
    atomicWriteJson(join(root, STAGE_1_FILE), stage1Recommendation(project, strategy))
  }

  async hasQuestion(project: ProjectSnapshot, stage: "stage1" | "final"): Promise<boolean> {
    return existsSync(join(await requireConfirmRoot(project), stage === "stage1" ? STAGE_1_FILE : STAGE_2_FILE))
  }

  /** Asks once more what was asked before. */
  async restoreStage1(project: ProjectSnapshot, recommendation: Stage1Recommendations): Promise<void> {
    const root = await requireConfirmRoot(project)
    const { template_options, ...strategy } = recommendation
    const workspaceRoots = new Set(template_options.explicit.map(({ workspace_root }) => workspace_root))
    atomicWriteJson(join(root, TEMPLATES_FILE), templateOptions(project, [...workspaceRoots]))
    atomicWriteJson(join(root, STAGE_1_FILE), strategy)
  }

  async requireTemplateWorkspace(project: ProjectSnapshot): Promise<string> {
    const workspace = await this.#options.resolveTemplateWorkspace?.(project)
    if (workspace === undefined) throw new Error("Project template resolver is unavailable")
    return requireAbsolute("Template workspace path", workspace)
  }

  /** The templates that the user may choose from, or the one to which the project is bound. */
  async templateWorkspaces(project: ProjectSnapshot): Promise<string[]> {
    const workspaces = project.template
      ? [await this.requireTemplateWorkspace(project)]
      : ((await this.#options.listUserTemplateWorkspaces?.(project)) ?? [])
    const roots = workspaces.map((workspace) => requireAbsolute("Template workspace path", workspace))
    return roots.filter((root, index) => roots.findIndex((earlier) => samePath(earlier, root)) === index)
  }

  async prepareStage2({ project, pageCount }: InProject<{ pageCount: number }>): Promise<void> {
    if (!Number.isInteger(pageCount) || pageCount < 8 || pageCount > 40) {
      throw new Error("Stage 2 page count must be 8 to 40")
    }
    const root = await requireConfirmRoot(project)
    const result = readResult(root)
    if (result.stage !== "stage1") throw new Error("Stage 2 requires a confirmed Stage 1 result")
    atomicWriteJson(join(root, STAGE_2_FILE), stage2Recommendation(result, pageCount, readTemplates(root)))
  }

  /** The UI keeps an answer before the project does. One that the project never got has to be given again. */
  async forgetUnrecordedStrategy(project: ProjectSnapshot): Promise<void> {
    rmSync(join(await requireConfirmRoot(project), RESULT_FILE), { force: true })
  }

  /** Completes a recommendation that was written before the user's choice of templates was. */
  async ensureStage2TemplateApplication({ project }: InProject): Promise<void> {
    const root = await requireConfirmRoot(project)
    const recommendation = readUnfinishedStage2(root)
    if (!recommendation) return
    const application = templateApplication(readTemplates(root), readResult(root).primary_language)
    if (!application) return
    atomicWriteJson(join(root, STAGE_2_FILE), { ...recommendation, template_application: application })
  }
}

const requireConfirmRoot = async ({ projectPath }: ProjectSnapshot): Promise<string> => {
  const root = join(await canonicalProjectFolder(projectPath), CONFIRM_DIRECTORY)
  mkdirSync(root, { recursive: true })
  if (!samePath(realpathSync(root), root)) throw new Error("Confirmation directory escapes the Project")
  return root
}

const readJson = (root: string, name: string): unknown => {
  const failure = "Confirmation artifact escapes confirm_ui or is not a file"
  const { path } = requireArtifactFile(dirname(root), CONFIRM_DIRECTORY, join(CONFIRM_DIRECTORY, name), failure)
  return JSON.parse(readFileSync(path, "utf8"))
}

const readResult = (root: string): StrategistResult => strategistResultSchema.parse(readJson(root, RESULT_FILE))

/** Without the file nothing has been chosen. One that cannot be read is a failure, or the choice would be lost. */
const readTemplates = (root: string): ChosenTemplates => {
  try {
    return templateSelectionReceiptSchema.parse(readJson(root, RECEIPT_FILE)).selections
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return []
    throw failure
  }
}

const readUnfinishedStage2 = (root: string) => {
  try {
    const document = readJson(root, STAGE_2_FILE)
    if (!isRecord(document) || document["stage"] !== "stage2") return undefined
    return isRecord(document["template_application"]) ? undefined : document
  } catch {
    // There is nothing to complete yet. The UI reports it if the document is still missing when it is needed.
    return undefined
  }
}
