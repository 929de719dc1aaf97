import type { BeautifyPlan, BeautifySlideLock } from "@vantelo/contracts/beautify"
import type { SlidePageRole } from "@vantelo/contracts/generatedSlide"
import { pageKeyOf } from "../../storage/pageFiles.ts"
import { MOST_BEAUTIFY_PAGES } from "../project/generatedDeck.ts"
import { digestOf } from "./digest.ts"
import type { PlannedStep } from "./GenerationWorkflowRunAdapter.ts"
import { PAGE_STEP_PREFIX, type RouteContext } from "./standardRoute.ts"

/** The way of an old deck to its new design: page by page, each with all that its slide said, then the check. */

export interface BeautifyRouteInput extends RouteContext {
  readonly runtimeVersion: string
  readonly plan: BeautifyPlan
  readonly slides: readonly BeautifySlideLock[]
}

export interface BeautifyRoutePage {
  readonly pageKey: string
  readonly pageNumber: number
  readonly pageType: SlidePageRole
  readonly contentDigest: string
  readonly content: BeautifySlideLock
}

export interface BeautifyRouteStep extends PlannedStep {
  readonly page?: BeautifyRoutePage
}

export const buildBeautifyGenerationRoute = (input: BeautifyRouteInput): readonly BeautifyRouteStep[] => {
  requireRouteInput(input)
  const { projectRevision, runtimeVersion, canvasFormat, language, plan, slides } = input
  const pages = slides.map((slide) => {
    const page = routePage(slide, slides.length)
    const inputDigest = digestOf([page.contentDigest, plan, canvasFormat, language])
    const stepKey = `${PAGE_STEP_PREFIX}${page.pageKey}`
    return {
      stepKey,
      stepType: "generate-page",
      ordinal: page.pageNumber,
      inputDigest,
      status: "PENDING",
      page,
    } as const
  })
  const pageDigests = pages.map(({ inputDigest }) => inputDigest)
  return [
    step("ensure-session", 0, [projectRevision, runtimeVersion]),
    ...pages,
    step("quality-check", slides.length + 1, ["quality-check", pageDigests, plan.contentDigest]),
  ]
}

const step = (stepKey: string, ordinal: number, inputs: readonly unknown[]): BeautifyRouteStep => ({
  stepKey,
  stepType: stepKey,
  ordinal,
  inputDigest: digestOf(inputs),
  status: "PENDING",
})

const roles: Readonly<Record<string, SlidePageRole>> = {
  cover: "cover",
  toc: "toc",
  chapter: "section",
  section: "section",
  ending: "ending",
}

const routePage = (content: BeautifySlideLock, count: number): BeautifyRoutePage => ({
  pageKey: pageKeyOf(content.slideNumber, count),
  pageNumber: content.slideNumber,
  pageType: roles[content.pageType] ?? "content",
  contentDigest: digestOf(content),
  content,
})

const requireRouteInput = (input: BeautifyRouteInput) => {
  const { projectId, projectRevision, canvasFormat, language, runtimeVersion, plan, slides } = input
  const isPlain = (text: string) => text.trim() !== "" && !/[/\\]/.test(text)
  const isValid =
    /^[A-Za-z0-9][A-Za-z0-9_-]*$/.test(projectId) &&
    Number.isSafeInteger(projectRevision) &&
    projectRevision >= 0 &&
    [canvasFormat, language, runtimeVersion].every(isPlain)
  if (!isValid) throw new Error("Beautify generation route input is invalid")
  const isWhole =
    plan.status === "confirmed" &&
    plan.pageCount === slides.length &&
    slides.length >= 1 &&
    slides.length <= MOST_BEAUTIFY_PAGES &&
    slides.every(({ slideNumber }, index) => slideNumber === index + 1)
  if (!isWhole) throw new Error("Beautify generation route requires the confirmed locked roster")
}
