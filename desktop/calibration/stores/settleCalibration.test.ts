/*
 * Checks how `settleCalibration` brings files and rows together again. The tests start from a
 * calibrated project in temporary storage, put files or rows out of step by hand, settle, and then
 * look at pages, blobs, drafts and versions. Two of them compare all records before and after,
 * since settling what is already settled must not change anything.
 */
import { randomUUID } from "node:crypto"
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { sha256 } from "../../files/sha256.ts"
import { everythingIn } from "../../storage/testing/exampleRecords.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { MAX_SVG_BYTES } from "./calibrationFiles.ts"
import { settleCalibration } from "./settleCalibration.ts"
import { calibratedProject, checkpointOf, draftOf } from "./testing/calibratedProject.ts"

const edited = "<svg>edited</svg>"

it("leaves a project alone whose files and rows agree, or that has no calibration", async () => {
  using storage = temporaryStorage()
  const { project, versions, content, baseline, pages } = await calibratedProject(storage)
  const { digest } = await content.writeDraft(project.projectPath, pages[0].slideId, edited)
  await versions.saveDraft(draftOf(baseline, pages[0].slideId, { draftDigest: digest }))
  const untouched = await storage.addProject()
  const before = everythingIn(storage)
  await settleCalibration(storage.database, project)
  // Without a current version the function returns before it touches a folder or a row.
  await settleCalibration(storage.database, untouched)
  expect(everythingIn(storage)).toEqual(before)
})

it("brings pages back to their version, and keeps what stood there", async () => {
  using storage = temporaryStorage()
  const { project, content, pages } = await calibratedProject(storage)
  const at = ({ sourcePath }: { readonly sourcePath: string }) => join(project.projectPath, sourcePath)
  // Three ways to differ from the version: other text, an empty file, which counts as none, and no
  // file. Only the first leaves something to keep, so one blob is looked for below.
  writeFileSync(at(pages[0]), edited)
  writeFileSync(at(pages[1]), "")
  rmSync(at(pages[2]))
  await settleCalibration(storage.database, project)
  expect(pages.map((page) => readFileSync(at(page), "utf8"))).toEqual(pages.map(({ svg }) => svg))
  expect(await content.readBlob(project.projectPath, sha256(edited))).toBe(edited)
})

it("opens a folder that was restored from an older backup, and keeps what the user has edited since elsewhere", async () => {
  using storage = temporaryStorage()
  const { project, versions, content, baseline, pages } = await calibratedProject(storage)
  const [first, second] = pages
  // The digest is recorded but the text isn't written, so the checkpoint refers to a page that
  // neither file nor blob can supply.
  const edit = draftOf(baseline, first.slideId, { draftDigest: sha256(edited) })
  await versions.saveDraft(edit)
  const newer = await versions.checkpoint(...checkpointOf(baseline, edit))
  const { digest } = await content.writeDraft(project.projectPath, second.slideId, edited)
  await versions.saveDraft(draftOf(newer, second.slideId, { draftDigest: digest }))
  // The text of the newer version has never been in this folder.
  await settleCalibration(storage.database, project)
  const current = await versions.loadCurrentVersion(project.id)
  // The baseline is 1 and the checkpoint 2. The first page's wanted blob is missing, so the page
  // on disk is kept, the manifest digests differ and the folder's pages become version 3.
  expect(current).toMatchObject({ sequence: 3, source: "RESTORE", slides: baseline.slides })
  expect((await versions.loadDraft(project.id, second.slideId))?.baseVersionId).toBe(current?.id)
  const settled = everythingIn(storage)
  // Now the manifest matches the pages, so a second run must not add a version 4.
  await settleCalibration(storage.database, project)
  expect(everythingIn(storage)).toEqual(settled)
})

it("takes the place of a page that has become too large to be one", async () => {
  using storage = temporaryStorage()
  const { project, pages } = await calibratedProject(storage)
  const file = join(project.projectPath, pages[0].sourcePath)
  // The tags add 11 bytes to the 10,485,760 allowed, just enough to be set aside. All characters
  // are ASCII, so `length` equals the size in bytes.
  const large = `<svg>${"x".repeat(MAX_SVG_BYTES)}</svg>`
  writeFileSync(file, large)
  await settleCalibration(storage.database, project)
  expect(readFileSync(file, "utf8")).toBe(pages[0].svg)
  const blobs = join(project.projectPath, ".vantelo/calibration/blobs")
  // Searched by size, because a page set aside gets a random name and not its digest.
  expect(readdirSync(blobs).some((name) => statSync(join(blobs, name)).size === large.length)).toBe(true)
})

it("completes the blobs of the current pages", async () => {
  using storage = temporaryStorage()
  const { project, content, pages } = await calibratedProject(storage)
  const blobs = join(project.projectPath, ".vantelo/calibration/blobs")
  rmSync(join(blobs, `${pages[0].contentDigest}.svg`))
  // Blobs are judged by size alone: these 7 bytes are replaced because the page's text has another
  // length.
  writeFileSync(join(blobs, `${pages[1].contentDigest}.svg`), "damaged")
  await settleCalibration(storage.database, project)
  for (const { contentDigest, svg } of pages) {
    expect(await content.readBlob(project.projectPath, contentDigest)).toBe(svg)
  }
})

it("adopts drafts that are newer than their rows, and forgets those that are gone", async () => {
  using storage = temporaryStorage()
  const { project, versions, content, baseline, pages } = await calibratedProject(storage)
  const [newer, lost] = [pages[0].slideId, pages[1].slideId]
  // Rows only: neither draft has a file yet. The next line writes one for `newer`, with a text
  // other than its row's digest says.
  for (const slideId of [newer, lost]) await versions.saveDraft(draftOf(baseline, slideId))
  await content.writeDraft(project.projectPath, newer, edited)
  await settleCalibration(storage.database, project)
  expect(await versions.loadDraft(project.id, newer)).toEqual(draftOf(baseline, newer, { draftDigest: sha256(edited) }))
  // With neither a file nor a blob to restore it from, the row is removed.
  expect(await versions.loadDraft(project.id, lost)).toBeUndefined()
})

it("removes what a dead process has left half written", async () => {
  using storage = temporaryStorage()
  const { project, content, pages } = await calibratedProject(storage)
  await content.writeDraft(project.projectPath, pages[0].slideId, edited)
  const folder = join(project.projectPath, "svg_output")
  // No system gives out an id as high as this.
  writeFileSync(join(folder, `.calibration-99999999-${randomUUID()}.tmp`), "<sv")
  await settleCalibration(storage.database, project)
  // Equal counts show that the temporary file is gone and no page went with it.
  expect(readdirSync(folder)).toHaveLength(pages.length)
})
