import { allDifferent, countsFromOne } from "@vantelo/contracts/conventions"
import { sha256 } from "../../files/sha256.ts"
import type { ProductDatabase, Row } from "../../storage/ProductDatabase.ts"
import { recordTable } from "../../storage/recordTable.ts"
import { requireRelations, type Relations } from "../../storage/requireRelations.ts"
import { finderIn } from "./finderIn.ts"
import { pageTable } from "./pageTable.ts"
import { unchecked } from "./partTable.ts"
import { isDigest, isTimestamp, requireFilled } from "./recordRules.ts"

export interface VersionPage {
  readonly slideId: string
  /** Counts from 1. */
  readonly pageIndex: number
  /** The SHA-256 of the page's SVG, under which its text lies among the blobs. */
  readonly contentDigest: string
}

/** One state of a whole deck. It never changes, except that a newer one takes `isCurrent` from it. */
export interface CalibrationVersion {
  readonly id: string
  readonly projectId: string
  /** Counts a project's versions from 1. */
  readonly sequence: number
  readonly source: "BASELINE" | "CHECKPOINT" | "RESTORE"
  /** The version that was current before. The baseline has none. */
  readonly baseVersionId?: string | undefined
  readonly intent?: string | undefined
  readonly manifestDigest: string
  readonly isCurrent: boolean
  readonly slides: readonly VersionPage[]
  readonly createdAt: string
}

export type NewCalibrationVersion = Omit<CalibrationVersion, "sequence" | "isCurrent">

/** What makes two versions the same deck: its pages, in order and to the letter. */
export const manifestDigestOf = (slides: readonly VersionPage[]): string =>
  sha256(JSON.stringify(slides.map(({ pageIndex, slideId, contentDigest }) => [pageIndex, slideId, contentDigest])))

const relations: Relations<NewCalibrationVersion> = [
  ["Calibration Version source is invalid", ({ source }) => ["BASELINE", "CHECKPOINT", "RESTORE"].includes(source)],
  ["Calibration manifest digest is invalid", ({ manifestDigest }) => isDigest(manifestDigest)],
  [
    "Calibration manifest digest does not match its pages",
    ({ manifestDigest, slides }) => manifestDigest === manifestDigestOf(slides),
  ],
  ["Calibration Version timestamp is invalid", ({ createdAt }) => isTimestamp(createdAt)],
  ["Calibration Version requires pages", ({ slides }) => slides.length > 0],
  [
    "Calibration Version page manifest is invalid",
    ({ slides }) =>
      countsFromOne(slides.map(({ pageIndex }) => pageIndex)) &&
      slides.every(({ slideId, contentDigest }) => slideId.trim() !== "" && isDigest(contentDigest)),
  ],
  [
    "Calibration Version page manifest contains duplicates",
    ({ slides }) => allDifferent(slides.map(({ slideId }) => slideId)),
  ],
]

export const requireValidVersion = (version: NewCalibrationVersion): void => {
  requireFilled({ "Calibration Version ID": version.id, "Project ID": version.projectId })
  requireRelations(relations, version)
}

const versionTable = recordTable("calibration_versions", unchecked<Omit<CalibrationVersion, "slides">>(), {
  id: "id",
  project_id: "projectId",
  sequence: "sequence",
  source: "source",
  base_version_id: "baseVersionId",
  intent: "intent",
  manifest_digest: "manifestDigest",
  is_current: ["isCurrent", "flag"],
  created_at: "createdAt",
})

const pages = pageTable<VersionPage>(
  {
    table: "calibration_version_slides",
    owner: "version_id",
    ownerTable: "calibration_versions",
    order: "page_index",
  },
  { slide_id: "slideId", page_index: "pageIndex", content_digest: "contentDigest" },
)

const insertVersion = (database: ProductDatabase, version: CalibrationVersion): void => {
  versionTable.insert(database, version)
  for (const page of version.slides) pages.insert(database, version.id, page)
}

const read = (database: ProductDatabase, row: Row): CalibrationVersion => {
  const stored = versionTable.fromRow(row)
  const version = { ...stored, slides: pages.pagesOf(database, stored.id) }
  requireValidVersion(version)
  if (!Number.isInteger(version.sequence) || version.sequence < 1) {
    throw new Error("Stored Calibration Version sequence is invalid")
  }
  return version
}

const finder = finderIn("calibration_versions", read)
export const findVersion = finder("AND id = ?")
export const findCurrentVersion = finder("AND is_current = 1")
const findBaseline = finder("AND source = 'BASELINE'")

/** All versions from the oldest on, damaged ones included. The pages of those that are known aren't read again. */
export const listVersions = (
  database: ProductDatabase,
  projectId: string,
  known: readonly CalibrationVersion[] = [],
): CalibrationVersion[] => {
  const knownPages = new Map(known.map(({ id, slides }) => [id, slides]))
  const pagesOf =
    known.length === 0 ? pages.pagesByOwner(database, projectId) : (id: string) => pages.pagesOf(database, id)
  const rows = database.prepare("SELECT * FROM calibration_versions WHERE project_id = ? ORDER BY sequence")
  return rows
    .all(projectId)
    .map(versionTable.fromRow)
    .map((version) => ({ ...version, slides: knownPages.get(version.id) ?? pagesOf(version.id) }))
}

interface VersionReader {
  readonly loadCurrentVersion: (projectId: string) => Promise<CalibrationVersion | undefined>
}

/** The deck's version, which has to be the one that somebody has seen. */
export const requireCurrent = async (
  versions: VersionReader,
  projectId: string,
  seenId: string,
): Promise<CalibrationVersion> => {
  const version = await versions.loadCurrentVersion(projectId)
  if (version?.id !== seenId) throw new Error("Calibration Version is stale")
  return version
}

/** The id of the version that edits, proposals and checks have to be made against. */
export const currentVersionId = (database: ProductDatabase, projectId: string): string | undefined => {
  const row = database
    .prepare("SELECT id FROM calibration_versions WHERE project_id = ? AND is_current = 1")
    .get(projectId)
  return row && String(row["id"])
}

/** A check counts for the versions before it, so a later one must not look older, although the clock was set back since. */
const afterChecks = (database: ProductDatabase, { projectId, createdAt }: NewCalibrationVersion): string => {
  const row = database.prepare("SELECT max(created_at) AS last FROM quality_runs WHERE project_id = ?").get(projectId)
  const last = Date.parse(String(row?.["last"]))
  return last > Date.parse(createdAt) ? new Date(last + 1).toISOString() : createdAt
}

/** Makes the version the current one. A project that has a baseline already keeps that, and gets it as answer. */
export const addVersion = (database: ProductDatabase, version: NewCalibrationVersion): CalibrationVersion => {
  const { id, projectId, source, baseVersionId } = version
  const baseline = source === "BASELINE" && findBaseline(database, projectId)
  if (baseline) return baseline
  const current = findCurrentVersion(database, projectId)
  if (source !== "BASELINE" && (!baseVersionId || baseVersionId !== current?.id)) {
    throw new Error("Calibration Version base is stale")
  }
  database
    .prepare("UPDATE calibration_versions SET is_current = 0 WHERE project_id = ? AND is_current = 1")
    .run(projectId)
  const place = { sequence: (current?.sequence ?? 0) + 1, isCurrent: true, createdAt: afterChecks(database, version) }
  insertVersion(database, { ...version, ...place })
  const added = findVersion(database, projectId, id)
  if (!added) throw new Error("Calibration Version was not created")
  return added
}
