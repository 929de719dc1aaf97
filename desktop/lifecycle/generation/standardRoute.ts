import { standardOutlineSchema } from "@vantelo/contracts/outline"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { GeneratedArtifact, GenerationPlan } from "../../storage/outlines/LocalStandardOutlinePersistence.ts"
import { pageKeyOf } from "../../storage/pageFiles.ts"
import { digestOf } from "./digest.ts"

/** The way of a deck whose outline the user has confirmed: page by page, then the check and the export. */

export interface RoutePage {
  readonly pageKey: string
  readonly pageNumber: number
  readonly pageType: string
  readonly title: string
  readonly purpose: string
}

export interface RouteContext {
  readonly projectId: string
  readonly projectRevision: number
  readonly canvasFormat: string
  readonly language: string
}

export interface RouteInput extends RouteContext {
  readonly templateLockVersion: string
  readonly designLockVersion: string
  readonly outline: readonly RoutePage[]
}

export interface RouteStep {
  readonly stepKey: string
  readonly stepType: string
  readonly stepVersion: 1
  readonly ordinal: number
  readonly inputDigest: string
  readonly status: "PENDING" | "SUCCEEDED"
  readonly outputDigest?: string
  readonly context: RouteContext
  readonly totalPages: number
  readonly page?: RoutePage
}

export const PAGE_STEP_PREFIX = "generate-page:"

export const validateStandardGenerationPlan = (project: ProjectSnapshot, plan: GenerationPlan): GenerationPlan => {
  const outline = standardOutlineSchema.parse(plan.outline)
  if (outline.length !== project.pageCount || outline.some(({ projectId }) => projectId !== project.id)) {
    throw new Error("Standard generation outline does not match the confirmed Project roster")
  }
  const { generatedPageNumbers: numbers, generatedArtifacts } = plan
  const isPage = (number: number) => Number.isSafeInteger(number) && number >= 1 && number <= outline.length
  if (new Set(numbers).size !== numbers.length || !numbers.every(isPage)) {
    throw new Error("Standard generation existing page roster is invalid")
  }
  const isEvidence = ({ pageKey, outputDigest }: GeneratedArtifact) =>
    /^P\d{2,}$/.test(pageKey) && /^[0-9a-f]{64}$/.test(outputDigest)
  if (!generatedArtifacts.every(isEvidence)) throw new Error("Standard generation artifact evidence is invalid")
  return { outline, generatedPageNumbers: numbers.toSorted((one, other) => one - other), generatedArtifacts }
}

export const buildStandardGenerationRoute = (input: RouteInput): readonly RouteStep[] => {
  requireRouteInput(input)
  const { outline, templateLockVersion: template, designLockVersion: design } = input
  const { projectId, projectRevision, canvasFormat, language } = input
  const context: RouteContext = { projectId, projectRevision, canvasFormat, language }
  const step = (stepKey: string, stepType: string, ordinal: number, inputs: object, page?: RoutePage): RouteStep => ({
    ...{ stepKey, stepType, stepVersion: 1, ordinal, inputDigest: digestOf(inputs), status: "PENDING" },
    ...{ context, totalPages: outline.length, ...(page && { page }) },
  })
  const pages = outline.map((page) =>
    step(
      `${PAGE_STEP_PREFIX}${page.pageKey}`,
      "generate-page",
      page.pageNumber,
      { ...context, page, template, design },
      page,
    ),
  )
  const pageDigests = pages.map(({ inputDigest }) => inputDigest)
  const closing = ["quality-check", "export-pptx", "postflight"].map((stepType, index) =>
    step(stepType, stepType, outline.length + 1 + index, { stepType, pageDigests }),
  )
  return [
    step("ensure-session", "ensure-session", 0, { projectId, projectRevision, type: "session" }),
    ...pages,
    ...closing,
  ]
}

const requireRouteInput = (input: RouteInput) => {
  const { outline, projectId, canvasFormat, language, templateLockVersion, designLockVersion } = input
  if (outline.length < 8 || outline.length > 40) throw new Error("Standard route requires 8–40 pages")
  const isInPlace = ({ pageNumber, pageKey }: RoutePage, index: number) =>
    pageNumber === index + 1 && pageKey === pageKeyOf(pageNumber, outline.length)
  if (!outline.every(isInPlace)) throw new Error("Standard route pages must be consecutive")
  const texts = [projectId, canvasFormat, language, templateLockVersion, designLockVersion]
  if (texts.some((text) => text.trim() === "" || /[/\\]/.test(text))) {
    throw new Error("Standard route input is invalid")
  }
}

/** Which templates the pages follow, as of which confirmation. */
export const templateLockVersion = (
  { template }: Pick<ProjectSnapshot, "template">,
  confirmationVersion: number,
  hasInstalledTemplate = false,
): string => {
  const confirmation = `confirmation:${confirmationVersion}`
  if (template) return `${confirmation}:template:${template.runtimeVersion}:${template.key}`
  return `${confirmation}:${hasInstalledTemplate ? "installed-template" : "free-design"}`
}

/** The route of a project whose pages may partly be there already. */
export const standardRouteOf = (
  project: ProjectSnapshot,
  { outline, generatedPageNumbers, generatedArtifacts }: GenerationPlan,
  hasInstalledTemplate: boolean,
): readonly RouteStep[] => {
  const version = outline[0]?.projectRevision ?? 0
  const route = buildStandardGenerationRoute({
    projectId: project.id,
    projectRevision: project.statusRevision,
    canvasFormat: project.canvasFormat,
    language: project.language,
    templateLockVersion: templateLockVersion(project, version, hasInstalledTemplate),
    designLockVersion: `confirmation:${version}`,
    outline: outline.map(({ pageNumber, pageType, title, purpose }) => ({
      ...{ pageKey: pageKeyOf(pageNumber, outline.length), pageNumber, pageType, title, purpose },
    })),
  })
  return route.map((step) => {
    const { page } = step
    const artifact = generatedArtifacts.find(({ pageKey }) => pageKey === page?.pageKey)
    if (!page || !artifact || !generatedPageNumbers.includes(page.pageNumber)) return step
    return { ...step, status: "SUCCEEDED", outputDigest: artifact.outputDigest }
  })
}
