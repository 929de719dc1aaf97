import { randomUUID } from "node:crypto"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { slideRevisionPath, type SlideRevision } from "@vantelo/contracts/slideEditing"
import { someDigest, someTime } from "@vantelo/contracts/testing/samples"
import { sha256 } from "../../../files/sha256.ts"
import { addSlides } from "../../../storage/testing/exampleRecords.ts"
import type { temporaryStorage } from "../../../storage/testing/temporaryStorage.ts"
import {
  type CalibrationVersion,
  manifestDigestOf,
  type NewCalibrationVersion,
  type VersionPage,
} from "../CalibrationVersion.ts"
import { draftPathOf } from "../calibrationFiles.ts"
import { LocalCalibrationContentStore } from "../LocalCalibrationContentStore.ts"
import type { SlideDraft } from "../SlideDraft.ts"
import { SqliteCalibrationPersistence } from "../SqliteCalibrationPersistence.ts"

export const versionOf = (
  projectId: string,
  slides: readonly VersionPage[],
  fields: Partial<NewCalibrationVersion> = {},
): NewCalibrationVersion => ({
  id: randomUUID(),
  projectId,
  source: "BASELINE",
  manifestDigest: manifestDigestOf(slides),
  slides,
  createdAt: someTime,
  ...fields,
})

/** A deck of three pages, with their files, whose calibration has just begun. */
export const calibratedProject = async (storage: ReturnType<typeof temporaryStorage>) => {
  const project = await storage.addProject({ pageCount: 3 })
  const pages = addSlides(storage.database, project).map(({ slideId, pageIndex, file }) => {
    const sourcePath = `svg_output/${file}`
    const svg = readFileSync(join(project.projectPath, sourcePath), "utf8")
    return { slideId, pageIndex, sourcePath, svg, contentDigest: sha256(svg) }
  })
  const versions = new SqliteCalibrationPersistence(storage.database)
  const content = new LocalCalibrationContentStore()
  for (const { contentDigest, svg } of pages) await content.writeBlob(project.projectPath, contentDigest, svg)
  const slides = pages.map(({ slideId, pageIndex, contentDigest }) => ({ slideId, pageIndex, contentDigest }))
  const baseline = await versions.createVersion(versionOf(project.id, slides))
  const [first, second, third] = pages
  if (!first || !second || !third) throw new Error("The deck has three pages")
  return { project, versions, content, baseline, pages: [first, second, third] as const }
}

export const draftOf = (
  version: CalibrationVersion,
  slideId: string,
  fields: Partial<SlideDraft> = {},
): SlideDraft => ({
  projectId: version.projectId,
  slideId,
  baseVersionId: version.id,
  baseDigest: version.slides.find((page) => page.slideId === slideId)?.contentDigest ?? someDigest,
  draftDigest: sha256("draft"),
  draftPath: draftPathOf(slideId),
  status: "SAVED",
  updatedAt: someTime,
  ...fields,
})

/** The version and the revision that a draft becomes. */
export const checkpointOf = (
  base: CalibrationVersion,
  draft: SlideDraft,
  fields: Partial<SlideRevision> = {},
): [NewCalibrationVersion, SlideRevision] => {
  const { projectId, slideId, baseDigest, draftDigest } = draft
  const slides = base.slides.map((page) => (page.slideId === slideId ? { ...page, contentDigest: draftDigest } : page))
  const version = fields.version ?? 1
  const revision: SlideRevision = {
    id: randomUUID(),
    projectId,
    slideId,
    projectRevision: 0,
    version,
    source: "USER",
    beforePath: slideRevisionPath(slideId, version, "before"),
    afterPath: slideRevisionPath(slideId, version, "after"),
    beforeDigest: baseDigest,
    afterDigest: draftDigest,
    createdAt: someTime,
    ...fields,
  }
  return [versionOf(projectId, slides, { source: "CHECKPOINT", baseVersionId: base.id }), revision]
}
