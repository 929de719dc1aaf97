import { mkdir, readFile, rm } from "node:fs/promises"
import { isAbsolute, join } from "node:path"
import type { NativeEditPagePlan } from "@vantelo/contracts/nativeEdit"
import type { NativeFillPlan, NativeFillSlideLibrary } from "@vantelo/contracts/nativeFill"
import { jsonText, replaceFile } from "../../files/replaceFile.ts"
import { sha256 } from "../../files/sha256.ts"
import { editSvg } from "./editSvg.ts"
import { deriveNativeEditPagePlan, requiresNativeEditPagePlan } from "./pagePlan.ts"
import { workspacePaths } from "./workspacePaths.ts"

export interface MaterializedPlan {
  readonly pagePlan: NativeEditPagePlan
  /** Whether tables or charts are concerned. */
  readonly nativeData: boolean
}

/** Writes the plan into the pages, from which the presentation runtime makes the deck. */
export const materializeNativeEditPlan = async (
  workspacePath: string,
  library: NativeFillSlideLibrary,
  plan: NativeFillPlan,
): Promise<MaterializedPlan> => {
  if (!isAbsolute(workspacePath) || !library.roundtrip) throw new Error("Edit Native workspace is invalid")
  const initial = await initialPages(workspacePath, library.roundtrip.roster)
  const pagePlan = deriveNativeEditPagePlan(library, plan)
  await rm(join(workspacePath, workspacePaths.notes), { recursive: true, force: true })
  const used = new Set<number>()
  for (const [index, { sourceSlide, svgFileName, mode }] of pagePlan.pages.entries()) {
    const slide = plan.slides[index]
    const svg = initial.get(sourceSlide)
    if (!slide || svg === undefined) throw new Error(`Round-trip source SVG is missing: ${sourceSlide}`)
    const isCopy = used.has(sourceSlide)
    used.add(sourceSlide)
    if (isCopy || mode === "edited") {
      const content = mode === "edited" ? editSvg(svg, slide) : svg
      replaceFile(join(workspacePath, workspacePaths.pages, svgFileName), content)
    }
    if (slide.notes !== undefined) await writeNotes(workspacePath, svgFileName, slide.notes)
  }
  if (requiresNativeEditPagePlan(library, pagePlan)) writePagePlan(workspacePath, library.roundtrip.roster, pagePlan)
  else await rm(join(workspacePath, workspacePaths.pagePlan), { force: true })
  const nativeData = plan.slides.some(({ tableEdits, chartEdits }) => tableEdits.length + chartEdits.length > 0)
  return { pagePlan, nativeData }
}

type Roster = NonNullable<NativeFillSlideLibrary["roundtrip"]>["roster"]

/** All pages as they were converted, by the numbers of their slides. */
const initialPages = async (workspacePath: string, roster: Roster): Promise<ReadonlyMap<number, string>> =>
  new Map(
    await Promise.all(
      roster.map(async ({ sourceSlide, svgFileName, initialSha256 }) => {
        const svg = await readFile(join(workspacePath, workspacePaths.pages, svgFileName), "utf8")
        if (sha256(svg) === initialSha256) return [sourceSlide, svg] as const
        throw new Error(`Round-trip source SVG changed before confirmation: ${svgFileName}`)
      }),
    ),
  )

const writeNotes = async (workspacePath: string, svgFileName: string, notes: string) => {
  const folder = join(workspacePath, workspacePaths.notes)
  await mkdir(folder, { recursive: true })
  replaceFile(join(folder, svgFileName.replace(/\.svg$/, ".txt")), notes)
}

/** Tells the exporter which page goes where. Without it, the deck stays as long as it was, and in its order. */
const writePagePlan = (workspacePath: string, roster: Roster, plan: NativeEditPagePlan) => {
  const isOwn = (svgFileName: string) => roster.some((page) => page.svgFileName === svgFileName)
  const pages = plan.pages.map(({ sourceSlide, svgFileName }) => ({
    source_slide: sourceSlide,
    ...(!isOwn(svgFileName) && { svg: svgFileName }),
  }))
  const path = join(workspacePath, workspacePaths.pagePlan)
  replaceFile(path, jsonText({ schema: "daz-urezid.roundtrip-page-plan.v1", pages }))
}
