import { randomUUID } from "node:crypto"
import { someDigest } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { sha256 } from "../../files/sha256.ts"
import { runTable } from "../../storage/quality/qualityTables.ts"
import { everythingIn, qualityRunOf } from "../../storage/testing/exampleRecords.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { currentFinalQuality } from "../workspace/calibrationIssues.ts"
import { manifestDigestOf, type NewCalibrationVersion, type VersionPage } from "./CalibrationVersion.ts"
import { calibratedProject, checkpointOf, draftOf, versionOf } from "./testing/calibratedProject.ts"

const other = sha256("another page")

describe("versions", () => {
  it("are counted, and the newest one is current", async () => {
    using storage = temporaryStorage()
    const { project, versions, baseline } = await calibratedProject(storage)
    const next = versionOf(project.id, baseline.slides, {
      source: "RESTORE",
      baseVersionId: baseline.id,
      intent: "restore:x",
    })
    const restored = await versions.createVersion(next)
    expect(restored).toEqual({ ...next, sequence: 2, isCurrent: true })
    expect(await versions.loadCurrentVersion(project.id)).toEqual(restored)
    expect(await versions.loadVersion(project.id, baseline.id)).toEqual({ ...baseline, sequence: 1, isCurrent: false })
    expect(await versions.loadVersion("another", baseline.id)).toBeUndefined()
  })

  it("are younger than the checks before them, which don't speak for them, also after the clock was set back", async () => {
    using storage = temporaryStorage()
    const { project, versions, baseline } = await calibratedProject(storage)
    const run = qualityRunOf(project, { createdAt: "2999-01-01T00:00:00.000Z" })
    runTable.insert(storage.database, run)
    const next = versionOf(project.id, baseline.slides, { source: "CHECKPOINT", baseVersionId: baseline.id })
    expect(currentFinalQuality(await versions.createVersion(next), { run, isCurrent: true })).toBe(false)
  })

  it("begin with one baseline, however often it is made", async () => {
    using storage = temporaryStorage()
    const { project, versions, baseline } = await calibratedProject(storage)
    const before = everythingIn(storage)
    expect(await versions.createVersion(versionOf(project.id, baseline.slides.slice(0, 1)))).toEqual(baseline)
    expect(everythingIn(storage)).toEqual(before)
  })

  it("name their pages by the digest of a compact list", () => {
    const [slideId, contentDigest] = [randomUUID(), someDigest]
    const text = `[[1,"${slideId}","${contentDigest}"]]`
    expect(manifestDigestOf([{ slideId, pageIndex: 1, contentDigest }])).toBe(sha256(text))
  })

  const page = (pageIndex: number, fields: Partial<VersionPage> = {}): VersionPage => ({
    slideId: `slide ${pageIndex}`,
    pageIndex,
    contentDigest: someDigest,
    ...fields,
  })
  const refused: ReadonlyArray<readonly [string, readonly VersionPage[], Partial<NewCalibrationVersion>]> = [
    ["Calibration Version ID is required", [page(1)], { id: " " }],
    ["Project ID is required", [page(1)], { projectId: "" }],
    ["Calibration Version source is invalid", [page(1)], { source: "COPY" as "RESTORE" }],
    ["Calibration manifest digest is invalid", [page(1)], { manifestDigest: someDigest.toUpperCase() }],
    ["Calibration manifest digest does not match its pages", [], { manifestDigest: other }],
    ["Calibration Version timestamp is invalid", [page(1)], { createdAt: "yesterday" }],
    ["Calibration Version requires pages", [], {}],
    ["Calibration Version page manifest is invalid", [page(1), page(3)], {}],
    ["Calibration Version page manifest is invalid", [page(1, { slideId: " " })], {}],
    ["Calibration Version page manifest contains duplicates", [page(1), page(2, { slideId: "slide 1" })], {}],
    ["Calibration Version base is stale", [page(1)], { source: "CHECKPOINT" }],
    ["Calibration Version base is stale", [page(1)], { source: "RESTORE", baseVersionId: randomUUID() }],
  ]
  it.each(refused)("are refused with %j, and nothing is written", async (failure, pages, fields) => {
    using storage = temporaryStorage()
    const { project, versions } = await calibratedProject(storage)
    const before = everythingIn(storage)
    await expect(versions.createVersion(versionOf(project.id, pages, fields))).rejects.toThrow(failure)
    expect(everythingIn(storage)).toEqual(before)
  })

  it("are not read when a page has been changed in the database", async () => {
    using storage = temporaryStorage()
    const { project, versions } = await calibratedProject(storage)
    storage.database.prepare("UPDATE calibration_version_slides SET content_digest = ?").run(other)
    await expect(versions.loadCurrentVersion(project.id)).rejects.toThrow("does not match its pages")
  })
})

describe("a draft", () => {
  it("takes the place of the slide's earlier one", async () => {
    using storage = temporaryStorage()
    const { project, versions, baseline, pages } = await calibratedProject(storage)
    const draft = draftOf(baseline, pages[0].slideId)
    await versions.saveDraft(draft)
    await versions.saveDraft({ ...draft, draftDigest: other })
    expect(await versions.loadDraft(project.id, pages[0].slideId)).toEqual({ ...draft, draftDigest: other })
    await versions.deleteDraft(project.id, pages[0].slideId)
    await versions.deleteDraft(project.id, pages[0].slideId)
    expect(await versions.loadDraft(project.id, pages[0].slideId)).toBeUndefined()
  })

  it.each([
    ["Calibration Draft digest is invalid", { draftDigest: "x" }],
    ["Calibration Draft path is invalid", { draftPath: ".vantelo/calibration/drafts/../blobs/a.svg" }],
    ["Calibration Draft state is invalid", { updatedAt: "" }],
    ["Calibration Draft base Version is stale", { baseVersionId: randomUUID() }],
    ["Calibration Draft base content is stale", { baseDigest: other }],
    ["Calibration Draft base content is stale", { slideId: randomUUID() }],
  ])("is refused with %j, and the stored one stays", async (failure, fields) => {
    using storage = temporaryStorage()
    const { versions, baseline, pages } = await calibratedProject(storage)
    const draft = draftOf(baseline, pages[0].slideId)
    await versions.saveDraft(draft)
    await expect(versions.saveDraft({ ...draft, ...fields })).rejects.toThrow(failure)
    expect(await versions.loadDraft(draft.projectId, draft.slideId)).toEqual(draft)
  })
})

describe("a checkpoint", () => {
  it("turns the draft into a version, and takes the drafts of unchanged pages along", async () => {
    using storage = temporaryStorage()
    const { project, versions, baseline, pages } = await calibratedProject(storage)
    const [first, second, third] = pages.map(({ slideId }) => draftOf(baseline, slideId))
    for (const draft of [first!, second!, third!]) await versions.saveDraft(draft)
    const stale = "UPDATE calibration_drafts SET base_digest = ? WHERE slide_id = ?"
    storage.database.prepare(stale).run(other, third!.slideId)
    storage.database.exec("UPDATE slides SET quality_status = 'PASSED', has_unsaved_changes = 1")

    const [next, revision] = checkpointOf(baseline, first!)
    const version = await versions.checkpoint(next, revision)

    expect(version).toEqual({ ...next, sequence: 2, isCurrent: true })
    expect(await versions.loadDraft(project.id, first!.slideId)).toBeUndefined()
    expect(await versions.loadDraft(project.id, second!.slideId)).toEqual({ ...second, baseVersionId: version.id })
    expect(await versions.loadDraft(project.id, third!.slideId)).toMatchObject({ baseVersionId: baseline.id })
    const marks = storage.database.prepare("SELECT quality_status, has_unsaved_changes FROM slides ORDER BY page_index")
    expect(marks.all().map((row) => Object.values(row))).toEqual([
      [null, 0],
      ["PASSED", 1],
      ["PASSED", 1],
    ])
  })

  it("is refused once the draft has been saved again, or its number is taken", async () => {
    using storage = temporaryStorage()
    const { versions, baseline, pages } = await calibratedProject(storage)
    const draft = draftOf(baseline, pages[0].slideId)
    await versions.saveDraft({ ...draft, draftDigest: other })
    const before = everythingIn(storage)
    await expect(versions.checkpoint(...checkpointOf(baseline, draft))).rejects.toThrow(
      "Checkpoint Draft changed before commit",
    )
    expect(everythingIn(storage)).toEqual(before)

    await versions.saveDraft(draft)
    const second = await versions.checkpoint(...checkpointOf(baseline, draft))
    const next = draftOf(second, pages[0].slideId, { draftDigest: other })
    await versions.saveDraft(next)
    const then = everythingIn(storage)
    await expect(versions.checkpoint(...checkpointOf(second, next))).rejects.toThrow("UNIQUE")
    expect(everythingIn(storage)).toEqual(then)
  })

  it("needs a revision of its own project and output", async () => {
    using storage = temporaryStorage()
    const { versions, baseline, pages } = await calibratedProject(storage)
    const [version, revision] = checkpointOf(baseline, draftOf(baseline, pages[0].slideId))
    await expect(versions.checkpoint(version, { ...revision, projectId: "another" })).rejects.toThrow(
      "Checkpoint Revision belongs to another Project",
    )
    await expect(versions.checkpoint(version, { ...revision, afterDigest: other })).rejects.toThrow(
      "Checkpoint Version does not contain the Revision output",
    )
  })
})
