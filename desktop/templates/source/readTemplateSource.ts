import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import { type EndedProcess, complaintOf, hasSucceeded } from "../../runtime/process/EndedProcess.ts"
import type { PythonRunner } from "../../runtime/skillPack/PythonRunner.ts"
import { type ApprovedAsset, chosenLogos, installAssets, referencesOf, writeApprovedAssets } from "./approvedAssets.ts"
import { writeTemplateContentPolicy } from "./contentPolicy.ts"
import { pageRoleOf } from "./pageRoleOf.ts"
import { shortened } from "./shortened.ts"
import { slideStructure } from "./slideStructure.ts"
import { readTemplateImport, type TemplateImport, templateSlides } from "./TemplateImport.ts"
import { templateCanvasOf } from "./templateCanvas.ts"

const MOST_TRAITS = 32

/** All pictures together, in characters: the agent has to keep them in mind until its last page. */
const LONGEST_PICTURES = 160_000

export interface TemplateSourceTask {
  /** The draft's folder, free of links. */
  readonly draft: string
  readonly runner: PythonRunner
  readonly signal: AbortSignal
}

export interface TemplateAnalysis {
  readonly slideCount: number
  readonly recommendedKind: TemplateAssetKind
  /** Whether new decks can have its pages, and not only its colours and fonts. */
  readonly hasUsableShape: boolean
  readonly warnings: readonly string[]
  /** The names of the pictures that the template can take over, with the logo that was chosen beside the deck. */
  readonly retainedContent: readonly string[]
}

/** All that the agent learns of the deck. */
export interface AuthoringEvidence {
  readonly schemaVersion: 1
  readonly canvas: { readonly width: number; readonly height: number }
  readonly colors: readonly string[]
  readonly fonts: readonly string[]
  readonly fixedContent: readonly []
  readonly approvedAssets: readonly Omit<ApprovedAsset, "source">[]
  /** The approved asset that the user has chosen beside the deck. */
  readonly logo?: string | undefined
  readonly pages: readonly {
    readonly pageNumber: number
    readonly roleCandidates: readonly string[]
    readonly structureSvg: string
  }[]
}

/** Finds out what a deck is good for. */
export const analyzeTemplateSource = async ({
  draft,
  runner,
  signal,
}: TemplateSourceTask): Promise<TemplateAnalysis> => {
  requireSuccess("Template analysis failed", await runner.analyzeTemplateSource(draft, { signal }))
  const { template, manifest } = await readTemplateImport(draft)
  const slideCount = template.slides.length
  if (slideCount === 0) throw new Error("Template analysis did not find any slides")
  writeTemplateContentPolicy(draft, manifest, template)
  const hasUsableShape = templateCanvasOf(template.slideSize) !== undefined
  return {
    slideCount,
    hasUsableShape,
    recommendedKind: !hasUsableShape ? "style" : slideCount > 1 ? "deck" : "layout",
    warnings: [...template.warnings, ...excludedAssets(template)].map((warning) => warning.slice(0, 1000)),
    retainedContent: [...(await chosenLogos(draft)), ...template.retained]
      .map((name) => name.slice(0, 240))
      .slice(0, 100),
  }
}

/** Reads the deck again, now with pictures of its slides. */
export const prepareTemplateSource = async ({
  draft,
  runner,
  signal,
}: TemplateSourceTask): Promise<AuthoringEvidence> => {
  requireSuccess("Template preparation failed", await runner.prepareTemplateSource(draft, { signal }))
  const { template, manifest } = await readTemplateImport(draft)
  writeTemplateContentPolicy(draft, manifest, template)
  const assets = await writeApprovedAssets(draft, template)
  // People see the pages as soon as they are drawn.
  await installAssets(draft, assets, draft)
  const { width_px: width, height_px: height } = template.slideSize
  const { width: w, height: h } = templateCanvasOf(template.slideSize) ?? { width, height }
  const canvas = { width: w, height: h }
  const pictures = { draft, template, references: referencesOf(assets), canvas }
  const slides = templateSlides(template)
  const structures = await Promise.all(slides.map((slide) => slideStructure(pictures, slide)))
  return {
    schemaVersion: 1,
    canvas,
    colors: colorsOf(template, structures),
    fonts: traits(Object.values(template.theme.fonts), /^[^\p{Cc}]{1,120}$/u),
    fixedContent: [],
    logo: assets.find(({ source }) => source.startsWith("source/"))?.id,
    approvedAssets: assets.map(({ id, mediaType, extension }) => ({ id, mediaType, extension })),
    pages: slides.map((slide, index) => ({
      pageNumber: slide.index ?? index + 1,
      roleCandidates: [pageRoleOf(slide.pageType)],
      structureSvg: shortened(structures[index]!, LONGEST_PICTURES / slides.length),
    })),
  }
}

const requireSuccess = (message: string, run: EndedProcess) => {
  if (run.termination === "cancelled") throw new DOMException("The template's deck is no longer read", "AbortError")
  if (!hasSucceeded(run)) throw new Error(message, { cause: new Error(complaintOf(run)) })
}

/** What is seen on most slides comes first. A theme has other colours too, and those of links aren't a deck's look. */
const colorsOf = ({ theme }: TemplateImport, structures: readonly string[]): readonly string[] => {
  const slidesWith = new Map<string, number>()
  for (const structure of structures) {
    const seen = structure.toUpperCase().match(/#[\dA-F]{6}\b/g)
    for (const color of new Set(seen)) slidesWith.set(color, (slidesWith.get(color) ?? 0) + 1)
  }
  const used = [...slidesWith].toSorted(([, one], [, other]) => other - one).map(([color]) => color)
  const own = Object.entries(theme.colors).flatMap(([slot, color]) => (/hlink/i.test(slot) ? [] : [color]))
  return traits([...used, ...own], /^#[\da-f]{6}$/i)
}

const traits = (found: readonly unknown[], form: RegExp): readonly string[] => {
  const texts = found.filter((value) => typeof value === "string" && form.test(value)) as string[]
  return [...new Set(texts)].slice(0, MOST_TRAITS)
}

const excludedAssets = ({ assets, retained }: TemplateImport): readonly string[] => {
  const names = assets.common.filter((name) => !retained.includes(name))
  if (names.length === 0) return []
  const found = names.map((name) => /\.([a-z\d]{1,10})$/i.exec(name)?.[1]?.toUpperCase())
  const formats = [...new Set(found.filter((format) => format !== undefined))].slice(0, 8).join("/")
  return [`${names.length} repeated ${formats || "media"} assets cannot be retained and will be excluded`]
}
